/*
 * Checks the basic system helpers: text conversion, locking, time measurement, paths, error texts,
 * and the reading and writing of files and profiles. The tests that need files work in a temporary
 * folder and compare the raw bytes on disk, so they cover the stored format as well as the values
 * read back. The expected error texts and the user folder lookup are those of a Linux system.
 */
#include "common/system/file.h"
#include "common/system/mutex.h"
#include "common/system/profile_file.h"
#include "common/system/stopwatch.h"
#include "common/system/system.h"
#include "common/system/text.h"
#include "tests/full_disk.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <QTemporaryDir>

#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <future>

namespace fs = std::filesystem;

namespace Common {
namespace {

// The folder ends with a slash, so tests can append names directly. The aliases below give the
// same fixture a separate suite name for each subject.
class FolderTest : public testing::Test {
protected:
    std::string contentOf(const std::string& name) const {
        std::ifstream file(folder + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    QTemporaryDir temporary;
    const std::string folder = temporary.path().toStdString() + "/";
};

using SystemTest = FolderTest;
using FileTest = FolderTest;
using ProfileFileTest = FolderTest;

} // namespace

TEST(TextConversion, TruncatesOnlyBetweenCharacters) {
    // The capacity counts code units including the terminator. The text needs 1 + 1 + 2 units in
    // UTF-16 and 1 + 2 + 4 bytes in UTF-8. With a capacity of 4, three units are usable: the wide
    // text stops after "aä" because only half of the surrogate pair would fit.
    const struct {
        std::size_t capacity;
        std::u16string wide;
        std::string narrow;
    } cases[] = {
        {1, u"", ""},     {2, u"a", "a"},    {3, u"aä", "a"},
        {4, u"aä", "aä"}, {5, u"aä😀", "aä"}, {8, u"aä😀", "aä😀"},
    };
    for (const auto& each : cases) {
        char16_t wide[9];
        char narrow[9];
        // A shortened text still counts as success.
        ASSERT_TRUE(toWide("aä😀", wide, each.capacity));
        ASSERT_TRUE(toNarrow(u"aä😀", narrow, each.capacity));
        EXPECT_EQ(std::u16string(wide), each.wide) << each.capacity;
        EXPECT_EQ(std::string(narrow), each.narrow) << each.capacity;
    }
    char narrow[1] = {'x'};
    // A capacity of 0 has no room even for the terminator. In both failures the buffer must stay
    // untouched.
    EXPECT_FALSE(toNarrow(u"a", narrow, 0));
    EXPECT_FALSE(toNarrow(nullptr, narrow, 1));
    EXPECT_EQ(narrow[0], 'x');
}

TEST(Mutex, AllowsRecursiveLockingByItsOwnerOnly) {
    const Mutex mutex;
    mutex.lock();
    { const Mutex::ScopedLock nested(mutex); }
    // The nested lock has been released, but the first one still holds the mutex, so the other
    // thread has to wait until unlock(). If the nested release had freed the mutex, the wait below
    // wouldn't time out.
    auto other = std::async(std::launch::async, [&] { const Mutex::ScopedLock lock(mutex); });
    EXPECT_EQ(other.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    mutex.unlock();
    other.get();
}

TEST(Stopwatch, MeasuresOnlyTheTimeWhileItIsRunning) {
    const auto wait = [] { std::this_thread::sleep_for(std::chrono::milliseconds(5)); };
    Stopwatch stopwatch;
    // A stopwatch that was never started reports any period as elapsed, although its measured time
    // is 0.
    EXPECT_TRUE(stopwatch.hasElapsed(1e9));
    EXPECT_FALSE(stopwatch.isRunning());
    EXPECT_EQ(stopwatch.elapsedTicks(), 0);

    stopwatch.start();
    wait();
    stopwatch.stop();
    const double first = stopwatch.elapsedMilliseconds();
    EXPECT_GE(first, 5);
    wait();
    // Exact equality is right here, since the time stands still after stop(). The next start()
    // continues from this value instead of from 0.
    EXPECT_EQ(stopwatch.elapsedMilliseconds(), first);
    stopwatch.start();
    wait();
    EXPECT_GE(stopwatch.elapsedMilliseconds(), first + 5);

    EXPECT_FALSE(stopwatch.hasElapsed(1e9));
    const std::int64_t before = Stopwatch::queryCounter();
    // The two measured waits add up to at least 10 milliseconds.
    EXPECT_TRUE(stopwatch.hasElapsed(10));
    // The result is a counter reading that is no older than the one taken above.
    EXPECT_GE(stopwatch.restart(), before);
    stopwatch.reset();
    EXPECT_FALSE(stopwatch.isRunning());
    EXPECT_EQ(stopwatch.elapsedTicks(), 0);
}

TEST(System, DirectoryOfReturnsTheFolderPartOfAPath) {
    // The last backslash ends the folder if there is one, and slashes count only in paths without
    // a backslash. This is why "C:\logs/a.txt" gives "C:".
    for (const auto& [path, directory] :
         {std::pair("C:\\a\\b.txt", "C:\\a"), std::pair("/a/b.txt", "/a"), std::pair("b.txt", ""),
          std::pair("\\b.txt", ""), std::pair("C:\\logs/a.txt", "C:")})
        EXPECT_EQ(System::directoryOf(path), directory);
}

TEST_F(SystemTest, CreatesDirectoriesIncludingTheirParents) {
    EXPECT_TRUE(System::createDirectory(folder + "a/b/"));
    // A folder that already exists is a success, with or without the slash at the end.
    EXPECT_TRUE(System::createDirectory(folder + "a/b"));
    std::ofstream(folder + "file") << "in the way";
    // A file in the way makes the call fail, whether it has the requested name or that of a
    // parent.
    EXPECT_FALSE(System::createDirectory(folder + "file"));
    EXPECT_FALSE(System::createDirectory(folder + "file/below"));
    EXPECT_FALSE(System::createDirectory("relative"));
    EXPECT_FALSE(System::createDirectory(""));
}

TEST(System, ReturnsAMessageForEachErrorCode) {
    EXPECT_STREQ(System::windowsErrorText(ENOENT).c_str(), "No such file or directory");
    // Unknown codes are printed as unsigned 32-bit numbers, so -1 becomes 4294967295.
    EXPECT_STREQ(System::windowsErrorText(-1).c_str(), "Unknown Windows error code (4294967295).");
    EXPECT_EQ(File::errorText(0), "Unknown error");
    // This text differs from the system's own for the same code, ENOENT, while EACCES gets the
    // system's text.
    EXPECT_EQ(File::errorText(2), "File not found");
    EXPECT_EQ(File::errorText(EACCES), "Permission denied");
    EXPECT_EQ(File::errorText(99999), "Unknown error # 99999");
}

TEST_F(FileTest, WriteBufferPartWritesAtMostTheGivenLimit) {
    const std::string bytes(100, 'x');
    const BufferHandle buffer = Buffer::create(bytes.data(), bytes.size());
    File::writeBufferPart(folder + "new/part", buffer, 10);
    EXPECT_EQ(contentOf("new/part"), bytes.substr(0, 10));
    // The limit may exceed the buffer, and then all 100 bytes are written. They replace the
    // earlier 10 instead of following them.
    File::writeBufferPart(folder + "new/part", buffer, 1000);
    EXPECT_EQ(contentOf("new/part"), bytes);
}

TEST_F(FileTest, KeepsTheOldContentIfWritingFails) {
    const std::string bytes(100, 'x');
    File::writeBuffer(folder + "old", Buffer::create("old", 3));
    const std::string error = raisedText([&] {
        // The limit of 50 bytes is too small for the 100 bytes to write. It ends with the lambda,
        // before the file is read again.
        const FullDisk disk(50);
        File::writeBuffer(folder + "old", Buffer::create(bytes.data(), bytes.size()));
    });
    EXPECT_EQ(error, "Can't write \"" + folder + "old\". File too large");
    // The old text survives only if the file isn't emptied before the new content is completely
    // written.
    EXPECT_EQ(contentOf("old"), "old");
    EXPECT_THAT(raisedText([&] { File::writeBuffer(folder, Buffer::create("x", 1)); }),
                testing::HasSubstr("directory"));
}

TEST_F(ProfileFileTest, ReadsManuallyEditedFiles) {
    // Each line tests one tolerance: spaces inside the brackets and around names, any letter case,
    // comments, quotes, and text after a number. "Red=1" comes before any section and must not be
    // found in "Font".
    std::ofstream(folder + "a.ini") << "; Font=comment\r\n"
                                       "Red=1\r\n"
                                       "[ Font ]\r\n"
                                       "; Red=2\r\n"
                                       " RED = 255 of 256\r\n"
                                       "Name='Courier New'\r\n"
                                       "Empty=\r\n"
                                       "[Other]\r\n"
                                       "Green=3\r\n";
    const ProfileFile file(folder + "a.ini");
    EXPECT_EQ(file.readInt("font", "Red", 0), 255);
    // A text without a number gives the fallback, and so does a key that exists only in another
    // section.
    EXPECT_EQ(file.readInt("Font", "Name", 7), 7);
    EXPECT_EQ(file.readInt("Font", "Green", 7), 7);
    EXPECT_EQ(file.readText("Font", "Name", ""), "Courier New");
    // A key with an empty value counts as present, so the fallback isn't used.
    EXPECT_EQ(file.readText("Font", "Empty", "fallback"), "");
    EXPECT_EQ(ProfileFile(folder + "absent").readText("Font", "Name", "fallback"), "fallback");
}

TEST_F(ProfileFileTest, WritesAValueWithoutChangingOtherLines) {
    const ProfileFile file(folder + "new/a.ini");
    EXPECT_TRUE(file.writeText("One", "a", "1"));
    EXPECT_TRUE(file.writeText("Two", "a", "2"));
    // The new key goes to the end of its own section, before "[Two]". Its outer spaces would be
    // lost on reading, so the value is stored in double quotes.
    EXPECT_TRUE(file.writeText("One", "b", " 'x' "));
    // Finds "[One]" despite the letter case and keeps its spelling. The value has quotes of its
    // own and gets another pair, of which reading removes only the outer one.
    EXPECT_TRUE(file.writeText("one", "a", "\"3\""));
    // A line break is refused because the rest of the value would become a line of its own, here a
    // section header.
    EXPECT_FALSE(file.writeText("One", "c", "4\n[Two]"));
    EXPECT_EQ(contentOf("new/a.ini"), "[One]\na=\"\"3\"\"\nb=\" 'x' \"\n[Two]\na=2\n");
    EXPECT_EQ(file.readText("One", "a", ""), "\"3\"");
    EXPECT_EQ(file.readText("One", "b", ""), " 'x' ");
}

TEST_F(ProfileFileTest, ReadsBlocksOnlyIfSizeAndChecksumMatch) {
    const ProfileFile file(folder + "a.ini");
    const std::uint8_t block[] = {0xFF, 1, 2};
    EXPECT_TRUE(file.writeBlock("One", "a", block, 3));
    // The last byte is the low byte of the sum: 0xFF + 1 + 2 = 0x102, so 02.
    EXPECT_EQ(contentOf("a.ini"), "[One]\na=FF010202\n");
    std::uint8_t read[3] = {};
    EXPECT_TRUE(file.readBlock("One", "a", read, 3));
    EXPECT_THAT(read, testing::ElementsAreArray(block));

    // In order: nothing, a checksum without data, a wrong checksum, a missing one, an odd number
    // of digits, a space, and one byte too many. None of them may change the target array.
    for (const char* damaged : {"", "02", "FF010203", "FF0102", "FF0102020", "FF01 0202", "FF01020200"}) {
        file.writeText("One", "a", damaged);
        EXPECT_FALSE(file.readBlock("One", "a", read, 3)) << damaged;
        EXPECT_THAT(read, testing::ElementsAreArray(block));
    }
}

TEST_F(SystemTest, KeepsUsingTheDocumentsFolderThatHasTheSettings) {
    const fs::path home = temporary.path().toStdString();
    qputenv("XDG_CONFIG_HOME", temporary.path().toLocal8Bit());
    // Renames the documents folder as a change of the desktop language would, then returns the
    // folder in use relative to the home folder. Streaming a path puts it in quotes, which this
    // configuration file needs.
    const auto folderWhenNamed = [&](const char* name) {
        std::ofstream(home / "user-dirs.dirs") << "XDG_DOCUMENTS_DIR=" << home / name << '\n';
        return fs::path(System::userFolder().c_str()).lexically_relative(home).string();
    };
    EXPECT_EQ(folderWhenNamed("Documents"), "Documents");
    // Neither folder has settings yet, so the configured name decides.
    EXPECT_EQ(folderWhenNamed("Dokumente"), "Dokumente");
    fs::create_directories(home / "Documents/Ventrock/Ostrel/Config");
    EXPECT_EQ(folderWhenNamed("Documents"), "Documents");
    fs::create_directories(home / "Dokumente/Ventrock/Ostrel/Config");
    // Now both folders have settings, and the one used earlier wins over the configured one.
    EXPECT_EQ(folderWhenNamed("Dokumente"), "Documents");

    fs::rename(home / "Documents", home / "away");
    EXPECT_EQ(folderWhenNamed("Dokumente"), "Dokumente");
    // After the folder was moved, there may still be recordings at its old location.
    fs::create_directories(home / "Documents/Ventrock/Ostrel/Recordings");
    // Only the Config folder counts. Recordings alone don't bring the old location back.
    EXPECT_EQ(folderWhenNamed("Dokumente"), "Dokumente");
    // The configuration names neither folder with settings here, so the result can't come from
    // that file alone. The steps depend on the calls before them and must keep their order.
    EXPECT_EQ(folderWhenNamed("Home"), "Dokumente");
    fs::remove_all(home / "Documents");
    fs::rename(home / "away", home / "Documents");
    // Once the first folder is back with its settings, it takes precedence again.
    EXPECT_EQ(folderWhenNamed("Dokumente"), "Documents");
    qunsetenv("XDG_CONFIG_HOME");
}

TEST_F(ProfileFileTest, LooksForNamesWithoutAFolderInTheConfigFolder) {
    EXPECT_EQ(ProfileFile("a.ini").path(),
              System::userFolder().c_str() + std::string("/Ventrock/Ostrel/Config/a.ini"));
}

} // namespace Common
