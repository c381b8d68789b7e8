#include "application/drive_benchmark/drives.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

using namespace Ostrel;
using namespace testing;

namespace {

/// Like a network drive that is gone: whoever asks it waits until this ends. Only this process
/// sees it. Root alone may make one.
class DeadDrive {
public:
    DeadDrive() {
        const QByteArray options =
            "fd=" + QByteArray::number(m_server) + ",rootmode=40000,user_id=0,group_id=0";
        isMounted = unshare(CLONE_NEWNS) == 0 &&
                    ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                    ::mount("dead", QFile::encodeName(path()), "fuse", 0, options.constData()) == 0;
    }
    ~DeadDrive() {
        if (isMounted)
            umount2(QFile::encodeName(path()), MNT_DETACH);
        ::close(m_server);
    }
    QString path() const { return m_folder.path(); }

    bool isMounted = false;

private:
    const QTemporaryDir m_folder;
    const int m_server = ::open("/dev/fuse", O_RDWR | O_CLOEXEC);
};

MATCHER_P(IsAt, path, "") {
    return arg.path == path;
}

} // namespace

TEST(Drives, OneThatIsGoneHidesNoOther) {
    const QVector<Drive> before = drives(QDir::homePath() + "/not/there/yet");
    ASSERT_FALSE(before.isEmpty());
    EXPECT_EQ(before.front().path, "/");
    EXPECT_EQ(
        std::count_if(before.begin(), before.end(), [](const Drive& drive) { return drive.hasRecordings; }),
        1);
    for (const Drive& drive : before)
        EXPECT_TRUE(!drive.hasRecordings || drive.folder == QDir::homePath());

    const DeadDrive dead;
    if (!dead.isMounted)
        GTEST_SKIP() << "Only root can mount a drive.";
    const QVector<Drive> found = drives(dead.path() + "/recordings");
    EXPECT_EQ(found.size(), before.size());
    EXPECT_THAT(found, Not(Contains(IsAt(dead.path()))));
    EXPECT_FALSE(
        std::any_of(found.begin(), found.end(), [](const Drive& drive) { return drive.hasRecordings; }));
}
