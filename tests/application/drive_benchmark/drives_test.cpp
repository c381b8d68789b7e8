/*
 * Lists the drives with and without a mounted file system that doesn't respond, and checks that
 * only the unresponsive one is left out. The first list serves as the reference for the second.
 */
#include "application/drive_benchmark/drives.h"
#include "tests/print_qt.h"
#include "tests/unresponsive_mount.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QTemporaryDir>

using namespace Ostrel;
using namespace testing;

namespace {

MATCHER_P(IsAt, path, "") {
    return arg.path == path;
}

} // namespace

TEST(Drives, AreListedEvenIfAnotherIsUnresponsive) {
    // The folder doesn't exist yet, so its drive is found through the closest existing parent,
    // here the home directory.
    const QVector<Drive> before = drives(QDir::homePath() + "/not/there/yet");
    ASSERT_FALSE(before.isEmpty());
    EXPECT_EQ(before.front().path, "/");
    EXPECT_EQ(
        std::count_if(before.begin(), before.end(), [](const Drive& drive) { return drive.hasRecordings; }),
        1);
    for (const Drive& drive : before)
        EXPECT_TRUE(!drive.hasRecordings || drive.folder == QDir::homePath());

    const QTemporaryDir folder;
    const UnresponsiveMount mount(folder.path());
    if (!mount.isMounted)
        GTEST_SKIP() << "Only root can mount a drive.";
    const QVector<Drive> found = drives(folder.path() + "/recordings");
    EXPECT_EQ(found.size(), before.size());
    EXPECT_THAT(found, Not(Contains(IsAt(folder.path()))));
    // The recordings folder lies on the omitted drive, so no listed drive may claim it.
    EXPECT_FALSE(
        std::any_of(found.begin(), found.end(), [](const Drive& drive) { return drive.hasRecordings; }));
}
