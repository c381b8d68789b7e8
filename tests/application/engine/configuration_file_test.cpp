/*
 * Checks that settings survive concurrent use, changes from outside and failing storage. A
 * `ConfigurationFile` object collects the changes to one group and publishes them when it is
 * destroyed; a temporary one does so at the end of its statement. Storing them in the file is a
 * separate step, which `waitUntilStored` waits for. The tests therefore compare two views: a new
 * `ConfigurationFile` for the values the program sees, and `storedSetting` for those that were
 * stored.
 */
#include "tests/application/engine/running_application.h"
#include "tests/application/engine/stored_setting.h"
#include "tests/full_disk.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QSettings>

#include <thread>

#include <sys/resource.h>

using namespace Ostrel;

namespace {

TEST(ConfigurationFile, MakesChangesVisibleToOthersWhenDestroyed) {
    const RunningApplication application;
    {
        ConfigurationFile visit("A");
        visit.setValue("Key", 1);
        visit.setList("List", {{{"Key", 2}}, {}, {{"Key", 3}}});
        // An object sees its own changes at once, while the other object in the next line doesn't
        // see them yet.
        EXPECT_EQ(visit.value("Key"), 1);
        EXPECT_FALSE(ConfigurationFile("A").contains("Key"));
        // The name begins like that of group A, so the removal of A below would hit this group too
        // if it compared mere prefixes.
        ConfigurationFile("AB").setValue("Key", 4);
    }
    EXPECT_EQ(ConfigurationFile().value("A/Key"), 1);
    // Index 2 is the third entry, so the empty one before it keeps its place. In the file, entries
    // are numbered from 1, and this one is `A/List/3`.
    EXPECT_EQ(ConfigurationFile("A").list("List").value(2), (ConfigurationFile::Values{{"Key", 3}}));
    EXPECT_EQ(storedSetting("A/List/size"), 3);

    // A shorter list must also remove the stored entries beyond its new end.
    ConfigurationFile("A").setList("List", {{{"Key", 5}}});
    EXPECT_FALSE(storedSetting("A/List/3/Key").isValid());
    // An empty key removes the whole group.
    ConfigurationFile("A").remove({});
    EXPECT_FALSE(storedSetting("A/Key").isValid());
    EXPECT_EQ(storedSetting("AB/Key"), 4) << "stored during the other's visit";
}

TEST(ConfigurationFile, SurvivesAnInvalidListSize) {
    const RunningApplication application;
    ConfigurationFile("A").setValue("List/1/Key", 1);
    // The size comes from a file that may be damaged. Neither a huge nor a negative number may
    // decide how many entries are created.
    for (const int size : {2'000'000'000, -1}) {
        ConfigurationFile("A").setValue("List/size", size);
        EXPECT_LT(ConfigurationFile("A").list("List").size(), 1000);
    }
}

TEST(ConfigurationFile, KeepsTheValuesStoredByAllThreads) {
    const RunningApplication application;
    constexpr int count = 200;
    const auto store = [](const QString& group) {
        for (int number = 1; number <= count; ++number) {
            ConfigurationFile(group).setValue(QString::number(number), number);
            // Each thread waits 4 times, at 50, 100, 150 and 200, so that storing overlaps with
            // changes by the other thread.
            if (number % 50 == 0)
                ConfigurationFile::waitUntilStored();
            EXPECT_EQ(ConfigurationFile(group).value(QString::number(number)), number);
        }
    };
    std::thread other(store, "Other");
    store("Main");
    other.join();
    for (const char* group : {"Main", "Other"})
        EXPECT_EQ(ConfigurationFile().values(group).size(), count);
    EXPECT_EQ(storedSetting("Main/200"), count);
    EXPECT_EQ(storedSetting("Other/200"), count);
}

TEST(ConfigurationFile, CanBeASymbolicLink) {
    const RunningApplication application;
    const QString path = Application::configurationFilePath(), target = path + ".elsewhere";
    // Opening the file creates it, and the temporary object closes it again at once.
    ASSERT_TRUE(QFile(target).open(QFile::WriteOnly));
    QFile::remove(path);
    ASSERT_TRUE(QFile::link(target, path));
    ConfigurationFile("A").setValue("Key", 1);
    EXPECT_EQ(storedSetting("A/Key"), 1);
    // Storing must write to the link's target. Putting a new file in place of `path` would remove
    // the link.
    EXPECT_TRUE(QFileInfo(path).isSymLink());
    EXPECT_GT(QFileInfo(target).size(), 0);
    // Removing a link leaves its target alone, so both have to be removed.
    QFile::remove(path);
    QFile::remove(target);
}

TEST(ConfigurationFile, KeepsItsValuesIfTheFileIsTemporarilyMissing) {
    const RunningApplication application;
    const QString path = Application::configurationFilePath(), movedPath = path + ".away";
    ConfigurationFile("A").setValue("Early", 1);
    ConfigurationFile::waitUntilStored();
    // In the first round, the values are still in memory while the file is away. In the second,
    // they are reloaded without the file, so only the file that is moved back still has the early
    // value.
    for (const bool isRead : {true, false}) {
        // The copy from the first round would make the second `rename` fail, since it doesn't
        // overwrite files.
        QFile::remove(movedPath);
        ASSERT_TRUE(QFile::rename(path, movedPath));
        if (!isRead)
            ConfigurationFile::reload();
        EXPECT_EQ(ConfigurationFile("A").contains("Early"), isRead);
        if (!isRead) {
            ASSERT_TRUE(QFile::rename(movedPath, path));
        }
        ConfigurationFile("A").setValue("Late", 2);
        EXPECT_EQ(storedSetting("A/Early"), 1);
        EXPECT_EQ(storedSetting("A/Late"), 2);
    }
}

TEST(ConfigurationFile, AppliesRemovalsOnceItsFolderIsAvailableAgain) {
    const RunningApplication application;
    const QString folder = Application::directory(Application::Config), movedPath = folder + ".away";
    ConfigurationFile("A").setValue("Gone", 1);
    ConfigurationFile("A").setValue("Kept", 2);
    ConfigurationFile::waitUntilStored();
    // A plain file takes the folder's name, so the configuration can be neither read nor created
    // there.
    ASSERT_TRUE(QFile::rename(folder, movedPath) && QFile(folder).open(QFile::WriteOnly));
    ConfigurationFile::reload();
    // After the reload, the program doesn't know this value. The removal must be remembered all
    // the same and applied to the file that comes back.
    ConfigurationFile("A").remove("Gone");
    ConfigurationFile::waitUntilStored();
    ASSERT_TRUE(QFile::remove(folder) && QFile::rename(movedPath, folder));
    EXPECT_FALSE(storedSetting("A/Gone").isValid());
    EXPECT_EQ(storedSetting("A/Kept"), 2);
}

TEST(ConfigurationFile, KeepsChangesMadeByAnotherComputer) {
    const RunningApplication application;
    ConfigurationFile("A").setValue("Gone", 1);
    ConfigurationFile("A").setValue("Changed", 1);
    ConfigurationFile::waitUntilStored();
    for (const int number : {2, 3}) {
        // An independent `QSettings` object plays the other computer: it writes to the file
        // without the program's knowledge.
        QSettings other(Application::configurationFilePath(), QSettings::IniFormat);
        other.setValue("Cameras/Key", number);
        other.setValue("A/Changed", number);
        other.sync();
        ConfigurationFile("A").remove("Gone");
        ConfigurationFile("A").setValue("Key", number);
        EXPECT_EQ(storedSetting("A/Key"), number);
        EXPECT_FALSE(storedSetting("A/Gone").isValid());
        EXPECT_EQ(storedSetting("Cameras/Key").toInt(), number);
        // The program stored 1 itself but hasn't changed the value since, so the other computer's
        // 2, and then 3, takes precedence.
        EXPECT_EQ(ConfigurationFile("A").value("Changed").toInt(), number);
    }
}

/// A full drive stores the beginning of a file and rejects the rest.
TEST(ConfigurationFile, KeepsItsOldContentIfTheDriveIsFull) {
    const RunningApplication application;
    ConfigurationFile("A").setValue("Key", 1);
    ConfigurationFile::waitUntilStored();
    // The 1000 texts have 21 characters each, so they need over 21,000 bytes and don't fit even
    // into the largest of these capacities.
    for (const rlim_t capacity : {100, 4096, 20'000}) {
        const FullDisk disk(capacity);
        for (int number = 0; number < 1000; ++number)
            ConfigurationFile("B").setValue(QString::number(number), "A text of some length");
        ConfigurationFile::waitUntilStored();
        EXPECT_EQ(storedSetting("A/Key"), 1);
        // Nothing of the new content may appear, not even the part that would have fitted. The old
        // file stays as a whole.
        EXPECT_FALSE(storedSetting("B/1").isValid());
    }
}

TEST(ConfigurationFile, SurvivesRunningOutOfFileDescriptors) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizers open files themselves.";
#endif
    const RunningApplication application;
    ConfigurationFile("A").setValue("Early", 1);
    ConfigurationFile::waitUntilStored();
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // Only the soft limit becomes 0. A lowered hard limit couldn't be raised again without
    // privileges.
    const rlimit none{0, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    ConfigurationFile("A").setValue("Late", 2);
    ConfigurationFile::waitUntilStored();
    // The checks below have to open files themselves, so the limit is restored first.
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_TRUE(QFile::exists(Application::configurationFilePath()));
    // Being unable to open the file must not be taken for an empty one, or the early value would
    // be lost when storing succeeds.
    EXPECT_EQ(storedSetting("A/Early"), 1);
    EXPECT_EQ(storedSetting("A/Late"), 2);
}

TEST(ConfigurationFile, RetriesStoringAfterAnError) {
    const RunningApplication application;
    const QString path = Application::configurationFilePath();
    ASSERT_TRUE(QDir().mkpath(path)); // a folder with the name of the file
    ConfigurationFile("A").setValue("Key", 1);
    ConfigurationFile::waitUntilStored();
    EXPECT_EQ(application.messages().size(), 1);
    EXPECT_EQ(ConfigurationFile("A").value("Key"), 1);
    // Only the folder itself is found, so the failed attempt has left no temporary file beside it.
    EXPECT_EQ(QDir(path + "/..").entryList({"configuration*"}), QStringList("configuration.ini"));
    QDir().rmdir(path);
    // Nothing was set again after the folder was removed, so the change from the failed attempt
    // must have been kept for another one.
    EXPECT_EQ(storedSetting("A/Key"), 1);
}

} // namespace
