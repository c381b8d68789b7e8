#pragma once

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <cstdlib>

#include <fcntl.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <unistd.h>

/// A separate drive whose power can be cut. Then all data that wasn't synced is lost. Only this process sees
/// the drive, and only root can create one.
class UnreliableDrive {
public:
    explicit UnreliableDrive(std::int64_t size) {
        // The image is a sparse file, which needs almost no space.
        m_isMounted = QFile(m_image).open(QIODevice::WriteOnly) && QFile::resize(m_image, size) &&
                      unshare(CLONE_NEWNS) == 0 &&
                      ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                      QDir().mkdir(folder()) && run("/sbin/mkfs.ext4 -q -F '" + m_image + "'") && mount();
    }
    ~UnreliableDrive() {
        if (m_isMounted)
            umount2(QFile::encodeName(folder()), MNT_DETACH);
    }

    bool isMounted() const { return m_isMounted; }
    QString folder() const { return m_parent.filePath("drive"); }

    /// Makes all further reads and writes fail.
    bool cutPower() const {
        constexpr unsigned long shutdown = _IOR('X', 125, std::uint32_t);
        std::uint32_t withoutJournal = 2;
        const int root = ::open(QFile::encodeName(folder()), O_RDONLY | O_CLOEXEC);
        const bool isCut = ioctl(root, shutdown, &withoutJournal) == 0;
        ::close(root);
        return isCut;
    }
    /// Restores the power. No file on the drive may be open.
    bool restorePower() {
        m_isMounted = umount2(QFile::encodeName(folder()), 0) == 0 && mount();
        return m_isMounted;
    }

private:
    static bool run(const QString& command) { return std::system(QFile::encodeName(command)) == 0; }
    bool mount() const { return run("mount -o loop '" + m_image + "' '" + folder() + "'"); }

    const QTemporaryDir m_parent;
    const QString m_image = m_parent.filePath("image");
    bool m_isMounted = false;
};
