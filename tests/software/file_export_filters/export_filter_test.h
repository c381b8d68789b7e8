/*
 * Gives export filter tests a common fixture and two ways to make file access fail. The fixture is
 * also the host of the filters: open() passes it to the module, so that messages land in the list
 * of reports and the clock stands still. A test then calls start(), writes frames built by frame()
 * and reads the files from a temporary folder that is deleted with the fixture. The two helpers
 * after the fixture change the state of the whole process, not just of one filter.
 */
#pragma once

#include "application/engine/hosting/module_library.h"
#include "common/data/video_data_type.h"
#include "interfaces/export_filter.h"
#include "tests/full_disk.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

/// Opens the program's export filters, keeps what they report and reads what they write.
class ExportFilterTest : public testing::Test, public Lumetra::GenericFilter {
protected:
    // 2024-05-17 08:30:00.123456 UTC
    static constexpr std::int64_t time = 133'604'082'001'234'560;

    Lumetra::ExportFilterHandle open(const QString& module, const QByteArray& settings = {}) {
        Ostrel::ModuleLibrary library;
        EXPECT_TRUE(library.load(FILE_FILTERS + module + ".so")) << library.errorString();
        return library.resolve<Lumetra::OpenExportFilter>("qvOpenExportFilter")(this, settings);
    }

    /// Prepares and opens one output.
    static bool start(Lumetra::ExportFilter& filter, const QString& path, bool oneFilePerFrame,
                      const Common::DataTypeHandle& type) {
        // Each list has one element, so instance 0 is the one to open. It is opened only if its
        // creation succeeded.
        return filter.createInstances(path, {type}, {{}}, {"Camera"}, {{}}) &&
               filter.openInstance(path, oneFilePerFrame, type, 0);
    }

    static Common::FrameHandle frame(Common::DataTypeHandle type, const QByteArray& pixels,
                                     std::int64_t timestamp = time) {
        return Common::Frame::create(type, Common::Buffer::create(pixels.constData(), pixels.size()),
                                     Common::Timestamp(timestamp), 1);
    }
    /// Returns a frame in which every byte has this value.
    static Common::FrameHandle frame(Common::DataTypeHandle type, char value = 0,
                                     std::int64_t timestamp = time) {
        return frame(type, QByteArray(int(type->getSize(true)), value), timestamp);
    }

    QString path(const QString& name) const { return folder.filePath(name); }
    static QByteArray read(const QString& path) {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << path;
        return file.readAll();
    }

    void reportMessage(const int& severity, QString text, QString title) override {
        // Gives "0 JPEG: text", for example. Title and text are passed in one call, so that a
        // place marker inside the title isn't replaced by the text.
        reports << QString("%1 %2: %3").arg(severity).arg(title, text);
    }
    std::uint64_t currentTime() override { return time; }

    const QTemporaryDir folder;
    QStringList reports;
};

/// Makes all further reads from a file that this process has open fail. Writes still succeed.
inline void makeUnreadable(const QString& path) {
    const QDir descriptors("/proc/self/fd");
    for (const QString& name : descriptors.entryList(QDir::Files | QDir::System))
        if (QFile::symLinkTarget(descriptors.filePath(name)) == path) {
            const int writable = ::open(path.toLocal8Bit(), O_WRONLY);
            // The owner keeps using the same descriptor number, which now refers to a write-only
            // opening of the file, so its reads fail. The file position starts at 0 again.
            EXPECT_GE(dup2(writable, name.toInt()), 0);
            ::close(writable);
        }
}

/// While this object exists, no files can be created in the folder.
class FolderWithoutRights {
public:
    explicit FolderWithoutRights(const QString& path) : m_path(path.toLocal8Bit()), m_user(geteuid()) {
        chmod(m_path, 0555);
        // Root may write anywhere.
        if (m_user == 0) {
            EXPECT_EQ(seteuid(65534), 0);
        }
    }
    ~FolderWithoutRights() {
        // The user must be restored first, because only the owner of the folder or root may change
        // its mode.
        EXPECT_EQ(seteuid(m_user), 0);
        chmod(m_path, 0755);
    }

private:
    const QByteArray m_path;
    const uid_t m_user;
};
