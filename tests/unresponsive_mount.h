#pragma once

#include <QFile>

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

/// Mounts an unresponsive drive on a folder. Like with a disconnected network drive, every access waits until
/// this object is destroyed. Only this process sees the drive. Needs root privileges.
class UnresponsiveMount {
public:
    explicit UnresponsiveMount(const QString& folder) : m_folder(QFile::encodeName(folder)) {
        const QByteArray options =
            "fd=" + QByteArray::number(m_server) + ",rootmode=40000,user_id=0,group_id=0";
        isMounted = unshare(CLONE_NEWNS) == 0 &&
                    ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                    ::mount("dead", m_folder, "fuse", 0, options.constData()) == 0;
    }
    ~UnresponsiveMount() {
        if (isMounted)
            umount2(m_folder, MNT_DETACH);
        ::close(m_server);
    }
    UnresponsiveMount(const UnresponsiveMount&) = delete;

    bool isMounted = false;

private:
    const QByteArray m_folder;
    const int m_server = ::open("/dev/fuse", O_RDWR | O_CLOEXEC);
};
