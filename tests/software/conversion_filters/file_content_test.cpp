/*
 * Checks how filters load the files that their settings name: a file that appears later is picked
 * up, and a drive that doesn't answer holds up neither the main thread nor filters with files
 * elsewhere. Both filters run through the same tests. A conversion raises an error while the
 * content is missing, so the tests poll until the error text is empty. The last test uses the
 * loading class directly, with a slow reader that fails.
 */
#include "common/video_processor/nuc_conversion.h"
#include "software/conversion_filters/common/file_content.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"
#include "tests/unresponsive_drive/unresponsive_drive.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QTemporaryDir>

#include <chrono>
#include <fstream>
#include <future>
#include <thread>

using namespace Common;

namespace {

using Step = Bastra::DataConversionWrapper;
using Text = Bastra::String;

/// The filters that need a file. With these files, they change a sample of 100 to 200.
struct Case {
    const char *filter, *setting;
    void (*write)(const std::string& path);
    friend std::ostream& operator<<(std::ostream& stream, const Case& c) { return stream << c.filter; }
};
class FileContent : public testing::TestWithParam<Case> {
protected:
    Step open(const char* file) const {
        return filterStep(GetParam().filter, {{GetParam().setting, Text(path(file))},
                                              {"Pre Processing Method", Text("Calibration File")}});
    }
    // Passes on the error that the filter raises. Otherwise, the first of 16 equal samples is
    // enough to tell whether the file was applied.
    static int converted(Step& step) {
        FrameHandle frame = testFrame(VideoFormat::Monochrome, 8, 4, 4, 4, Pixels(16, 100));
        step.process(frame);
        return pixelsOf(frame)[0];
    }
    static std::string failure(Step& step) {
        return raisedText([&] { converted(step); });
    }
    std::string path(const char* file) const { return folder.filePath(file).toStdString(); }

    // Each test gets its own folder, which is deleted with the fixture.
    const QTemporaryDir folder;
};

TEST_P(FileContent, IsLoadedOnceTheFileExists) {
    Step step = open("later");
    for (int i = 0; i < 3; ++i)
        EXPECT_NE(failure(step), "");
    GetParam().write(path("later"));
    // The same step has to recover without being opened again. It may take a while, because a
    // failed read isn't repeated at once.
    EXPECT_TRUE(waitFor([&] { return failure(step).empty(); }));
    EXPECT_EQ(converted(step), 200);
}

TEST_P(FileContent, DoesNotBlockTheMainThreadIfTheDriveIsUnresponsive) {
    const char noResponse[] = "The drive of its files doesn't answer.";
    QDir(folder.path()).mkdir("drive");
    for (const char* file : {"drive/a", "drive/b", "drive/c", "other"})
        GetParam().write(path(file));

    Step shown = open("drive/a");
    // Declared outside the block because the future of std::async waits in its destructor, and its
    // thread may be unable to finish before the drive answers again.
    std::future<int> recorded;
    {
        const UnresponsiveDrive drive(path("drive"));
        // Outside the main thread, a conversion waits for the drive: it returns 200 in the end
        // instead of raising the error.
        recorded = std::async(std::launch::async, [this] {
            Step step = open("drive/b");
            return converted(step);
        });
        EXPECT_EQ(failure(shown), noResponse);
        // Later pictures don't wait either, and neither do filters that are opened now.
        const auto begin = std::chrono::steady_clock::now();
        // The loop converts 100 frames. A wait of 200 ms for each would already use up the 20
        // seconds allowed below.
        for (int i = 0; i < 50; ++i) {
            Step again = open(i % 2 == 0 ? "drive/a" : "drive/b");
            EXPECT_EQ(failure(shown), noResponse);
            EXPECT_EQ(failure(again), noResponse);
        }
        Step another = open("drive/c");
        EXPECT_EQ(failure(another), noResponse);
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(20));
        // This file lies beside the blocked folder, so the reads that are stuck there mustn't
        // delay it.
        Step elsewhere = open("other");
        EXPECT_TRUE(waitFor([&] { return failure(elsewhere).empty(); }));
        EXPECT_THAT(UnresponsiveDrive::callsOfMainThread(), testing::IsEmpty());
    }
    // The drive answers again after the block, and both steps deliver their pictures without being
    // reopened.
    EXPECT_EQ(recorded.get(), 200);
    EXPECT_TRUE(waitFor([&] { return failure(shown).empty(); }));
    EXPECT_EQ(converted(shown), 200);
}

/// Files that couldn't be read are read again after a second.
TEST(FileContentRetry, DoesNotDelayFrames) {
    ConversionFilter::FileContent<int, int> content;
    const auto picture = [&] {
        return raisedText([&] {
            content.get(0, [](const int&) -> int {
                std::this_thread::sleep_for(std::chrono::milliseconds(150));
                raiseUnlogged("Torn.");
            });
        });
    };
    // The first call waits longer than the reader's 150 ms, so it can pass on the reader's own
    // error.
    EXPECT_EQ(picture(), "Torn.");
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    // A new read is due after 1100 ms and takes 150 ms again, but this call returns before it
    // ends. If it waited, the text would be "Torn." once more.
    EXPECT_EQ(picture(), "The drive of its files doesn't answer.");
}

void writeGains(const std::string& path) {
    // A gain of twice unity turns 100 into 200. Each of the 4 x 4 values takes two bytes, hence
    // the stride of 8.
    const std::vector<std::uint16_t> twice(16, 2 * Nuc::unityGain);
    Nuc::writeCalibrationFile(path, testFrame(VideoFormat::Monochrome, 10, 4, 8, 4, words(twice)), 0);
}
void writeWeights(const std::string& path) {
    std::ofstream(path) << "2";
}
INSTANTIATE_TEST_SUITE_P(, FileContent,
                         testing::Values(Case{"nuccvt", "Gain", writeGains},
                                         Case{"spectralsplit", "Calibration File", writeWeights}),
                         [](const auto& info) { return info.param.filter; });

} // namespace
