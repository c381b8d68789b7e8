#include "tests/software/file_export_filters/mp4/probed_video.h"
#include "tests/supplementary/filefilt/other_program.h"
#include "tests/supplementary/filefilt/pipeline.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QRegularExpression>
#include <QTemporaryDir>

#include <filesystem>
#include <random>
#include <thread>

#include <unistd.h>

using namespace std::chrono_literals;
using namespace testing;

namespace {

constexpr char videoToSink[] = "dsvideosrc name=source ! appsink name=out sync=false";
constexpr char soundToSink[] = "dsaudiosrc name=source ! appsink name=out sync=false";

std::string sound(std::uint32_t frequency, std::uint32_t channels, std::uint32_t bytesPerSample,
                  std::uint32_t duration) {
    return OtherProgram::bytes<std::uint32_t>({frequency, channels, bytesPerSample, duration});
}

class SharedMemorySourceTest : public Test {
protected:
    /// Removes what earlier tests have left in shared memory. No other process uses this memory.
    void SetUp() override {
        if (!OtherProgram::isPossible)
            GTEST_SKIP() << "Not tested: this machine allows no shared memory of one's own.";
        removeSharedMemory();
    }
    static void removeSharedMemory() {
        for (const auto& file : std::filesystem::directory_iterator("/dev/shm"))
            std::filesystem::remove(file);
    }

    static void expectToArrive(const std::string& sample, const OtherProgram& program, Pipeline& pipeline,
                               GstClockTime time, const char* caps) {
        program.handOver(sample);
        const Pipeline::Buffer buffer = pipeline.next();
        EXPECT_EQ(buffer.bytes, sample);
        EXPECT_EQ(buffer.time, time);
        EXPECT_THAT(buffer.caps, HasSubstr(caps));
        EXPECT_TRUE(program.isTaken());
    }
};

} // namespace

TEST_F(SharedMemorySourceTest, KeepsTheVideoLengthIfTheWriterIsTooFast) {
    // Run the program from the notes, but without its pauses between two pictures.
    const QTemporaryDir folder;
    QFile notes(WRITER_NOTES);
    ASSERT_TRUE(notes.open(QIODevice::ReadOnly));
    const QString program =
        QRegularExpression("^    import .*(?=^The info block)",
                           QRegularExpression::MultilineOption |
                               QRegularExpression::DotMatchesEverythingOption)
            .match(notes.readAll())
            .captured()
            .replace(QRegularExpression("^    ", QRegularExpression::MultilineOption), "");
    QProcess writer;
    writer.setProcessChannelMode(QProcess::ForwardedChannels);
    writer.start("/usr/bin/python3", {"-c", "import time; time.sleep = lambda s: None\n" + program});
    while (!std::filesystem::exists("/dev/shm/DSAVIFFInfoBlock"))
        ASSERT_FALSE(writer.waitForFinished(50));

    const QString path = folder.filePath("film.mp4");
    Pipeline pipeline("dsvideosrc num-buffers=300 ! videoconvert ! x264enc speed-preset=ultrafast ! mp4mux ! "
                      "filesink location=" +
                      path.toStdString());
    ASSERT_TRUE(pipeline.play());
    EXPECT_EQ(pipeline.message(), "");
    pipeline.stop();
    writer.kill();
    writer.waitForFinished();

    const ProbedVideo video(path);
    EXPECT_EQ(video.frames(), 300);
    EXPECT_NEAR(video.duration(), 10.01, 0.005);
}

TEST_F(SharedMemorySourceTest, DeliversUprightFramesWithPaddedRows) {
    const std::string rows[] = {"abcdefghijklmno", "ABCDEFGHIJKLMNO", "123456789012345", "!!!!!!!!!!!!!!!"};
    const OtherProgram program("AVI", OtherProgram::pictures(5, 4, 3, 29.97), 60, 500);
    Pipeline pipeline(videoToSink);
    for (const GstClockTime delay : {GstClockTime(500'000'000), GstClockTime(0)}) {
        ASSERT_TRUE(pipeline.play());
        for (GstClockTime number : {0, 1, 2}) {
            program.handOver(rows[0] + rows[1] + rows[2] + rows[3]);
            const Pipeline::Buffer picture = pipeline.next();
            EXPECT_THAT(picture.caps, AllOf(HasSubstr("BGR"), HasSubstr("width=(int)5"),
                                            HasSubstr("framerate=(fraction)2997/100")));
            std::string padded;
            for (const std::string& row : rows)
                padded += row + '\0';
            EXPECT_EQ(picture.bytes, padded);
            EXPECT_EQ(picture.time, delay + number * 100 * GST_SECOND / 2997);
            if (number < 2) {
                EXPECT_TRUE(program.isTaken());
            }
        }
        // If the reader stops, the other program still receives the last complete event.
        pipeline.stop();
        EXPECT_TRUE(program.isTaken());
    }
}

TEST_F(SharedMemorySourceTest, LetsOtherReadersStartAfterOneFails) {
    Pipeline failing(videoToSink), other(videoToSink);
    {
        const OtherProgram program("AVI", OtherProgram::pictures(0, 0, 0, 0), 32);
        EXPECT_FALSE(failing.play());
    }
    const OtherProgram program("AVI", OtherProgram::pictures(8, 4, 1, 10), 32);
    ASSERT_TRUE(other.play());
    expectToArrive(std::string(32, 'a'), program, other, 0, "GRAY8");
}

TEST_F(SharedMemorySourceTest, AdoptsTheNewFormatWhenTheWriterRestarts) {
    Pipeline pipeline(videoToSink);
    const struct {
        std::uint32_t width, height, bytesPerPixel;
        double rate;
        /// If false, the existing blocks are overwritten.
        bool hasNewBlocks;
        GstClockTime time;
        const char* caps;
    } cases[] = {{8, 4, 1, 10, false, 0, "GRAY8"},
                 {16, 8, 3, 20, false, 100 * GST_MSECOND, "BGR"},
                 {4, 4, 1, 20, false, 150 * GST_MSECOND, "GRAY8"},
                 {8, 8, 1, 20, true, 200 * GST_MSECOND, "height=(int)8"},
                 {8, 8, 1, 20, true, 250 * GST_MSECOND, "height=(int)8"}};
    for (const auto& [width, height, bytesPerPixel, rate, hasNewBlocks, time, caps] : cases) {
        if (hasNewBlocks)
            removeSharedMemory();
        const std::string picture(width * height * bytesPerPixel, char('a' + width));
        const OtherProgram program("AVI", OtherProgram::pictures(width, height, bytesPerPixel, rate),
                                   std::uint32_t(picture.size()));
        if (time == 0) {
            ASSERT_TRUE(pipeline.play());
        }
        expectToArrive(picture, program, pipeline, time, caps);
    }
}

TEST_F(SharedMemorySourceTest, WaitsForTheSampleBlockOfARestartedWriter) {
    const OtherProgram program("AVI", OtherProgram::pictures(4, 4, 1, 25), 16);
    const std::string info = program.path("InfoBlock"), newInfo = program.path("NewInfoBlock");
    std::filesystem::copy_file(info, newInfo);
    Pipeline pipeline(videoToSink);
    ASSERT_TRUE(pipeline.play());
    std::filesystem::remove(program.path("SampleBlock"));
    std::filesystem::rename(newInfo, info);
    std::this_thread::sleep_for(300ms); // the reader is looking for the block
    program.write("SampleBlock", std::string(17, 0));
    program.handOver("0123456789abcdef");
    EXPECT_EQ(pipeline.next().bytes, "0123456789abcdef");
}

TEST_F(SharedMemorySourceTest, RejectsASecondReaderWhileOneIsActive) {
    const OtherProgram program("AVI", OtherProgram::pictures(4, 4, 1, 25), 16);
    Pipeline first(videoToSink), second(videoToSink);
    ASSERT_TRUE(first.play());
    EXPECT_FALSE(second.play());
    EXPECT_THAT(second.message(), StartsWith("Another program takes the pictures already."));
    second.stop();
    program.handOver("0123456789abcdef");
    EXPECT_EQ(first.next().bytes, "0123456789abcdef");
    first.stop();
    EXPECT_TRUE(second.play());
}

TEST_F(SharedMemorySourceTest, ShowsSamplesImmediatelyWithArrivalTimestamps) {
    // Each sample lasts for an hour, even if the next one arrives earlier.
    for (const char* kind : {"AVI", "Sound"}) {
        const bool isVideo = kind == std::string("AVI");
        const OtherProgram program(
            kind, isVideo ? OtherProgram::pictures(4, 4, 1, 1. / 3600) : sound(1, 1, 1, 3'600'000), 3600);
        Pipeline pipeline((isVideo ? "dsvideosrc" : "dsaudiosrc") +
                          std::string(" do-timestamp=true ! queue ! fakesink name=out sync=true"));
        ASSERT_TRUE(pipeline.play());
        for (int i = 0; i < 10; ++i) {
            program.handOver("x");
            EXPECT_TRUE(program.isTaken());
        }
        EXPECT_TRUE(waitFor([&] { return pipeline.shown() == 10; })) << kind;
    }
}

TEST_F(SharedMemorySourceTest, DeliversSoundInWholeSamples) {
    const struct {
        std::uint32_t frequency, channels, bytesPerSample, duration;
        std::size_t size;
        GstClockTime secondTime;
        const char* caps;
    } cases[] = {{44100, 1, 2, 25, 2204, 24988662, "S16LE"},
                 {48000, 2, 2, 100, 19200, 100 * GST_MSECOND, "channels=(int)2"},
                 {8000, 6, 3, 10, 1440, 10 * GST_MSECOND, "channel-mask=(bitmask)0x000000000000003f"},
                 {8000, 1, 1, 10, 80, 10 * GST_MSECOND, "U8"}};
    for (const auto& [frequency, channels, bytesPerSample, duration, size, secondTime, caps] : cases) {
        const OtherProgram program("Sound", sound(frequency, channels, bytesPerSample, duration), size);
        Pipeline pipeline(soundToSink);
        ASSERT_TRUE(pipeline.play());
        for (GstClockTime time : {GstClockTime(0), secondTime})
            expectToArrive(std::string(size, char(time % 100 + 1)), program, pipeline, time, caps);
    }
}

TEST_F(SharedMemorySourceTest, DeliversEachSampleOnceAndSkipsEmptyOnes) {
    for (const char* kind : {"AVI", "Sound"}) {
        const bool isVideo = kind == std::string("AVI");
        const OtherProgram program(kind, isVideo ? OtherProgram::pictures(4, 4, 1, 25) : sound(8000, 1, 1, 2),
                                   16);
        Pipeline pipeline(isVideo ? videoToSink : soundToSink);
        ASSERT_TRUE(pipeline.play());
        for (const char* sample : {"0123456789abcdef", "fedcba9876543210"}) {
            program.handOver(std::string(16, '-'), 2);
            EXPECT_TRUE(program.isTaken());
            program.handOver(sample);
            EXPECT_TRUE(program.isTaken());
            EXPECT_EQ(pipeline.next().bytes, sample);
        }
        EXPECT_EQ(pipeline.next(300 * GST_MSECOND).bytes, "");
    }
}

TEST_F(SharedMemorySourceTest, ReportsALongPauseOnceAndUnblocksTheWriter) {
    const OtherProgram program("AVI", OtherProgram::pictures(4, 4, 1, 25), 16);
    Pipeline pipeline(videoToSink);
    ASSERT_TRUE(pipeline.play());
    // The other program is waiting for a reader that has died.
    EXPECT_TRUE(program.isTaken());
    EXPECT_THAT(pipeline.message(GST_MESSAGE_WARNING), StartsWith("No pictures for 5 seconds"));
    EXPECT_EQ(pipeline.message(GST_MESSAGE_WARNING, GST_SECOND), "");
    program.handOver("0123456789abcdef");
    EXPECT_EQ(pipeline.next().bytes, "0123456789abcdef");
}

TEST_F(SharedMemorySourceTest, ResumesVideoAndSoundAfterAPause) {
    const struct {
        const char *kind, *source;
    } cases[] = {{"AVI", "dsvideosrc ! fakesink max-lateness=200000000 qos=true"},
                 {"AVI", "dsvideosrc do-timestamp=true ! fakesink max-lateness=200000000 qos=true"},
                 {"Sound", "dsaudiosrc do-timestamp=true ! fakesink max-lateness=200000000"}};
    for (const auto& [kind, source] : cases) {
        const bool isVideo = kind == std::string("AVI");
        const OtherProgram program(
            kind, isVideo ? OtherProgram::pictures(4, 4, 1, 20) : sound(8000, 1, 1, 50), isVideo ? 16 : 400);
        Pipeline pipeline(source + std::string(" name=out sync=true"));
        ASSERT_TRUE(pipeline.play());
        for (int round = 0; round < 2; ++round) {
            for (int i = 0; i < 10; ++i) {
                program.handOver(std::string(isVideo ? 16 : 400, 'x'));
                EXPECT_TRUE(program.isTaken());
                std::this_thread::sleep_for(50ms);
            }
            if (round == 0)
                std::this_thread::sleep_for(1s);
        }
        std::this_thread::sleep_for(200ms);
        EXPECT_GT(pipeline.shown(), 15) << source;
    }
}

TEST_F(SharedMemorySourceTest, StopsQuicklyWhileNoDataArrives) {
    const OtherProgram program("AVI", OtherProgram::pictures(4, 4, 1, 25), 16);
    Pipeline pipeline(videoToSink);
    ASSERT_TRUE(pipeline.play());
    std::this_thread::sleep_for(200ms);
    const auto begin = std::chrono::steady_clock::now();
    pipeline.stop();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 2s);
}

TEST_F(SharedMemorySourceTest, ReportsUnusableSharedMemory) {
    const std::string usable = OtherProgram::pictures(4, 4, 1, 25);
    Pipeline pipeline(videoToSink);
    EXPECT_FALSE(pipeline.play());
    EXPECT_EQ(pipeline.message(), "No program hands over pictures.");

    const double none = 0, notANumber = std::nan("");
    const struct {
        std::string numbers;
        std::uint32_t size;
        const char* problem;
    } cases[] = {{OtherProgram::pictures(3, 4, 1, 25), 16, "No pictures are like this: 3 x 4 pixels"},
                 {OtherProgram::pictures(4, 4, 2, 25), 16, "of 2 bytes"},
                 {OtherProgram::pictures(4, 4, 1, -25), 16, "-25 a second"},
                 {OtherProgram::pictures(4, 4, 1, notANumber), 16, "nan a second"},
                 {OtherProgram::pictures(0x80000000, 4, 1, 25), 16, "2147483648 x 4"},
                 {OtherProgram::pictures(0x7fffffff, 0x7fffffff, 3, 25), 16, "too few"},
                 {OtherProgram::pictures(4, 4, 1, none), 15, "too few"}};
    for (const auto& [numbers, size, problem] : cases) {
        const OtherProgram program("AVI", numbers, size);
        Pipeline pipeline(videoToSink);
        EXPECT_FALSE(pipeline.play()) << problem;
        EXPECT_THAT(pipeline.message(), HasSubstr(problem));
    }

    const OtherProgram program("AVI", usable, 16);
    for (const std::string& file :
         {program.path("InfoBlock"), program.path("SampleBlock"), std::string("/dev/shm/sem.AVIReadyEvent")})
        if (chown(file.c_str(), 1, 1) == 0) {
            Pipeline pipeline(videoToSink);
            EXPECT_FALSE(pipeline.play());
            EXPECT_THAT(pipeline.message(), HasSubstr("belongs to another user"));
            EXPECT_EQ(chown(file.c_str(), getuid(), getgid()), 0);
        }
}

TEST_F(SharedMemorySourceTest, ReportsSharedMemoryTruncatedWhilePlaying) {
    const OtherProgram program("AVI", OtherProgram::pictures(640, 480, 1, 25), 640 * 480);
    Pipeline pipeline(videoToSink);
    ASSERT_TRUE(pipeline.play());
    program.handOver("x");
    EXPECT_EQ(pipeline.next().bytes.size(), 640u * 480);
    EXPECT_TRUE(program.isTaken());
    std::filesystem::resize_file(program.path("SampleBlock"), 5000);
    program.handOver("x");
    EXPECT_EQ(pipeline.message(), "The shared memory ends too early.");
    EXPECT_TRUE(program.isTaken());
}

TEST_F(SharedMemorySourceTest, SurvivesInvalidSharedMemoryContents) {
    std::mt19937 random(1);
    const std::uint32_t wild[] = {0, 1, 2, 3, 5, 25, 1000, 0x7fffffff, 0x80000000, 0xffffffff};
    int played = 0;
    for (int i = 0; i < 500; ++i) {
        const bool isVideo = i % 2 == 0;
        const OtherProgram program(isVideo ? "AVI" : "Sound", "", 5000);
        std::vector<std::uint32_t> numbers = isVideo
                                                 ? std::vector<std::uint32_t>{40, 40, 3, 25, 0, 0, 5001, 0}
                                                 : std::vector<std::uint32_t>{44100, 1, 2, 25, 5001, 0};
        for (std::uint32_t& number : numbers)
            if (random() % 4 == 0)
                number = wild[random() % std::size(wild)];
        std::string names(random() % 8 ? 200 : random() % 200, 0);
        if (random() % 4 == 0)
            for (char& letter : names)
                letter = char(random());
        program.write("InfoBlock", OtherProgram::bytes(numbers) + names);

        Pipeline pipeline(isVideo ? videoToSink : soundToSink);
        if (pipeline.play()) {
            program.handOver("x");
            played += !pipeline.next(50 * GST_MSECOND).bytes.empty();
        } else {
            EXPECT_NE(pipeline.message(), "");
        }
    }
    EXPECT_GT(played, 50);
    EXPECT_LT(played, 300);
}
