/*
 * Checks the path of a log record from Log, which assigns its time and filters its level, to the
 * outputs that print or store it. The Log tests attach an output that keeps the records in memory,
 * while the tests of the file and debug outputs call these directly and compare the exact text.
 * Functions such as raise() and report() take no log, so they need the global instance, which is
 * cleared after each test that uses the fixture.
 */
#include "common/system/log_debug_output.h"
#include "common/system/log_file.h"
#include "common/system/raise.h"
#include "tests/full_disk.h"
#include "tests/raised_text.h"

#include <boost/make_shared.hpp>
#include <gmock/gmock.h>

#include <QTemporaryDir>

#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

namespace Common {
namespace {

// Keeps a copy of each item in the order of arrival. It has no lock, so it relies on the log to
// call it from one thread at a time.
struct Recorder : Log::Output {
    void setName(const Bastra::String& logName) override { name = logName.c_str(); }
    void write(const Log::Item& item) override { items.push_back(item); }

    std::string name;
    std::vector<Log::Item> items;
};

std::string contentOf(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// TearDown() clears the global instance even in tests that never set it, so that no later test
// logs into this one's output.
class LogTest : public testing::Test {
protected:
    LogTest() { log->addOutput(output); }
    void TearDown() override { Log::setInstance({}); }

    boost::shared_ptr<Log> log = boost::make_shared<Log>("main");
    boost::shared_ptr<Recorder> output = boost::make_shared<Recorder>();
};

class LogFileTest : public testing::Test {
protected:
    /// The line of the record is 35 bytes longer than its message.
    static void write(LogFile& file, const std::string& message) {
        // Without the source location, a line has 26 bytes for the time, 7 for the level with its
        // spaces and \2 marks, and 2 for the line end, which makes the 35. A file that is opened
        // with true as its third argument also adds the location.
        file.write({Log::Warning, "c:\\src\\a&b.cpp", 7, Timestamp(Timestamp::unixEpoch), message});
    }

    QTemporaryDir temporary;
    // Neither folder exists at first, so LogFile has to create both. The members must stay in this
    // order because each one is made from the one above.
    const fs::path folder = temporary.path().toStdString() + "/logs/deep";
    const fs::path path = folder / "ostrel_log.txt";
};

} // namespace

TEST_F(LogTest, AssignsIncreasingTimestampsAcrossThreads) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([this] {
            for (int record = 0; record < 200; ++record) {
                Log::Item item;
                log->write(item);
            }
        });
    for (auto& thread : threads)
        thread.join();
    // This time lies before all the others, so the log replaces it with the last time plus 10
    // ticks, and also changes the caller's item.
    Log::Item old{.timestamp = Timestamp(1)};
    log->write(old);

    // 4 threads with 200 records each, and the old item.
    ASSERT_EQ(output->items.size(), 801u);
    for (std::size_t i = 1; i < output->items.size(); ++i)
        ASSERT_GE(output->items[i].timestamp - output->items[i - 1].timestamp, 10);
    EXPECT_EQ(old.timestamp, output->items[799].timestamp + 10);
}

TEST_F(LogTest, UsesTheCurrentTimeAfterTheClockIsSetBack) {
    // An item one hour ahead stands for the time before the clock was set back. If the log only
    // ever counted up from the last item, the following ones would stay an hour ahead too.
    Log::Item beforeTheStep{.timestamp = Timestamp::now() + 3'600 * Timestamp::ticksPerSecond}, after, next;
    log->write(beforeTheStep);
    log->write(after);
    log->write(next);
    EXPECT_LT(after.timestamp - Timestamp::now(), Timestamp::ticksPerSecond);
    EXPECT_GT(next.timestamp, after.timestamp);
}

TEST_F(LogTest, DiscardsItemsWithUnknownLevels) {
    for (const int level : {-1, 0, 1, 2, 3}) {
        Log::Item item{.level = level};
        log->write(item);
    }
    // Three of the five levels tried above reach the output.
    EXPECT_EQ(output->items.size(), 3u);
    EXPECT_EQ(output->name, "main");
    EXPECT_STREQ(Log::levelName(-1).c_str(), "ERR");
}

TEST_F(LogTest, RaiseLogsTheErrorWithItsSourceLocationAndThrowsIt) {
    std::vector<std::string> received;
    // The message is stored before the listener is replaced, because the replacement may destroy
    // the running function together with its captures.
    log->setListener([&](const Log::Item& item) {
        received.push_back(item.message.c_str());
        log->setListener({}); // called from within the listener, which then receives nothing more
    });
    Log::setInstance(log);
    int line = 0;
    try {
        // Must stay directly above the raise() call, whose line it predicts.
        line = __LINE__ + 1;
        raise(text("Frame ", 7, " is lost."));
    } catch (const GeneralException& error) {
        const GeneralException copy(error);
        EXPECT_STREQ(copy.message(), "Frame 7 is lost.");
        EXPECT_STREQ(copy.file().c_str(), "tests/common/system/log_test.cpp");
        EXPECT_EQ(copy.line(), line);
    }
    // Reaches the output but no longer the listener.
    report(Log::Warning, "second");
    EXPECT_THROW(raiseUnlogged("third"), GeneralException);

    // One item is from raise() and one from report(). raiseUnlogged() adds none.
    ASSERT_EQ(output->items.size(), 2u);
    EXPECT_EQ(output->items[0].level, Log::Error);
    EXPECT_EQ(output->items[0].line, line);
    EXPECT_STREQ(output->items[0].file.c_str(), "tests/common/system/log_test.cpp");
    EXPECT_THAT(received, ElementsAre("Frame 7 is lost."));
}

TEST_F(LogTest, ModulesHaveNoLogButCanThrowToTheProgram) {
    Log::setInstance(log);
    // The module gets no instance although the program has just set one, so an error raised there
    // isn't logged but still has to be catchable here.
    void* module = dlopen(LOG_PROBE, RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(module) << dlerror();
    EXPECT_FALSE(reinterpret_cast<bool (*)()>(dlsym(module, "hasLogInstance"))());
    EXPECT_EQ(raisedText(reinterpret_cast<void (*)()>(dlsym(module, "raiseFromModule"))),
              "raised in a module");
    EXPECT_TRUE(output->items.empty());
}

TEST(LogDebugOutput, IsEnabledOnlyIfTheEnvironmentVariableIsTrue) {
    // The variable is set only while the log is constructed, so the later write shows that it is
    // read at construction.
    const auto printed = [](const char* value) {
        setenv("VRQ_ENABLE_DEBUG_LOGGING", value, 1);
        Log log("main");
        unsetenv("VRQ_ENABLE_DEBUG_LOGGING");
        testing::internal::CaptureStderr();
        Log::Item item{.level = Log::Warning, .message = "text"};
        log.write(item);
        return testing::internal::GetCapturedStderr();
    };
    // Upper and lower case don't matter, but the word has to be "true", as the "1" below shows.
    EXPECT_THAT(printed("tRUE"), EndsWith(" WRN text (main)\n"));
    EXPECT_EQ(printed("1"), "");
}

TEST(LogDebugOutput, PrintsTheSourcePathAndLine) {
    LogDebugOutput output(false);
    testing::internal::CaptureStderr();
    output.write({Log::Error, "common/a.cpp", 7, Timestamp(), "text"});
    // Without a file name, the line number is left out as well.
    output.write({Log::Error, "", 7, Timestamp(), "text"});
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "common/a.cpp(7): ERR text\nERR text\n");
}

TEST(LogDebugOutput, DoesNotBlockIfStandardErrorIsNotRead) {
    // A pipe without a reader makes a write fail and by default raises SIGPIPE, which would end
    // the process. A stopped terminal would block the write instead. There is no check after the
    // writes: the test passes if it gets to its end.
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    ::close(pipe[0]);
    const int screen = ::posix_openpt(O_RDWR | O_NOCTTY);
    ::unlockpt(screen);
    const int terminal = ::open(::ptsname(screen), O_RDWR | O_NOCTTY);
    ASSERT_EQ(::tcflow(terminal, TCOOFF), 0); // as Ctrl+S does

    // Keeps the real standard error, which has to be restored before the descriptors are closed.
    const int before = ::dup(STDERR_FILENO);
    for (const int output : {pipe[1], terminal}) {
        ::dup2(output, STDERR_FILENO);
        LogDebugOutput(false).write({Log::Error, "", 0, Timestamp(), "text"});
    }
    ::dup2(before, STDERR_FILENO);
    for (const int file : {before, terminal, screen, pipe[1]})
        ::close(file);
}

TEST_F(LogFileTest, WritesLinesInTheFormatOfTheLogPane) {
    // The expected text contains the epoch in UTC, so the result must not depend on the time zone
    // of the machine.
    setenv("TZ", "UTC", 1);
    {
        LogFile file(path, 0, true, false);
        write(file, "text");
        file.write({Log::Information, "a.cpp", 0, Timestamp(Timestamp::unixEpoch), "no line"});
    }
    // Opening an existing file appends to it. The location is missing here because the third
    // argument is false, and in the "no line" record because its line is 0.
    LogFile(path, 0, false, false)
        .write({Log::Error, "a.cpp", 7, Timestamp(Timestamp::unixEpoch), "later run"});
    unsetenv("TZ");
    EXPECT_EQ(contentOf(path), "1970-01-01 00:00:00.000000 \2WRN \2text (\"a&&b.cpp\":7)\r\n"
                               "1970-01-01 00:00:00.000000 \2INF \2no line\r\n"
                               "1970-01-01 00:00:00.000000 \2ERR \2later run\r\n");
}

TEST_F(LogFileTest, BacksUpAndEmptiesTheFileAboveTheSizeLimit) {
    LogFile file(path, 100, false, false);
    // 65 + 35 = 100 bytes are still allowed. The next line brings the file to 141 bytes, and only
    // then is it copied and emptied, so the backup includes the line that exceeded the limit.
    write(file, std::string(100 - 35, 'a')); // exactly the limit
    EXPECT_EQ(fs::file_size(path), 100u);
    write(file, "second");
    EXPECT_EQ(fs::file_size(path), 0u);
    EXPECT_THAT(contentOf(folder / "ostrel_log_backup.txt"), HasSubstr("second"));
    // This line alone exceeds the limit, and its backup replaces the previous one.
    write(file, std::string(200, 'b'));
    EXPECT_THAT(contentOf(folder / "ostrel_log_backup.txt"), testing::Not(HasSubstr("second")));
}

TEST_F(LogFileTest, KeepsTheFileIfItCannotBeArchived) {
    LogFile file(path, 10, false, true);
    // A file with the name of the archive folder prevents its creation. LogFile must be
    // constructed first, since it creates the parent folder. Each record exceeds the limit of 10
    // bytes, so each write tries to archive.
    std::ofstream(folder / "Archive") << "in the way";
    write(file, "first");
    write(file, "second");
    EXPECT_THAT(contentOf(path), testing::AllOf(HasSubstr("first"), HasSubstr("second")));

    fs::remove(folder / "Archive");
    // The next write tries again and archives all the lines collected so far.
    write(file, "third");
    EXPECT_EQ(fs::file_size(path), 0u);
    const fs::path copy = fs::directory_iterator(folder / "Archive")->path();
    EXPECT_THAT(copy.filename().string(), testing::MatchesRegex("ostrel_log_[0-9]{8}_[0-9]{6}\\.txt"));
    EXPECT_THAT(contentOf(copy), testing::AllOf(HasSubstr("first"), HasSubstr("third")));
}

TEST_F(LogFileTest, WritesNoPartialLineIfTheDiskIsFull) {
    LogFile file(path, 0, false, false);
    write(file, "first");
    {
        // The first line takes 40 bytes, so only 20 of the 41 bytes of the second one fit. The
        // size must return to 40, or the third line would continue a broken one.
        const FullDisk full(60);
        write(file, "second");
    }
    EXPECT_EQ(fs::file_size(path), 40u);
    write(file, "third");
    EXPECT_THAT(contentOf(path), testing::AllOf(HasSubstr("first\r\n"), EndsWith("third\r\n")));
}

TEST_F(LogFileTest, CreatesANewFileIfTheOldOneIsDeleted) {
    LogFile file(path, 0, false, false);
    write(file, "first");
    // On Linux an open file can still be written after its removal, so the second line would be
    // lost if the file weren't created again.
    fs::remove(path);
    write(file, "second");
    EXPECT_THAT(contentOf(path), EndsWith("second\r\n"));
}

TEST_F(LogFileTest, CreatesNoFileForARelativePath) {
    LogFile file("relative/log.txt", 0, false, false);
    write(file, "text");
    EXPECT_FALSE(fs::exists("relative"));
}

} // namespace Common
