/*
 * Tests writing frames to files through the fake export filter, which logs its calls and keeps the
 * frames. A typical test describes cameras 3 and 5, starts a sink with a fixed time and writes
 * frames, then compares the logged calls, the written images or the names on disk. Entries in the
 * filter's results make a call fail or change its capabilities. The frames accumulate across
 * sinks, so tests that use several clear them in between.
 */
#include "application/engine/recording/file_sink.h"

#include "application/engine/recording/destination_check.h"
#include "common/system/raise.h"
#include "tests/application/engine/recording/recording_test.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"

using namespace Ostrel;
using testing::ElementsAre;

namespace {

class FileSinkTest : public RecordingTest {
protected:
    // Camera 3 becomes instance 0 and camera 5 instance 1, whatever order their frames arrive in.
    // The data type comes from a sample frame, so that it matches what the tests write.
    CameraDescriptions descriptions(const QString& first = "Cam 1", const QString& second = "Cam 2") const {
        CameraDescriptions result;
        result[5].name = second;
        result[3].name = first;
        for (auto& [key, camera] : result)
            camera.dataType = frame(key, 0)->frame()->getDataType();
        return result;
    }
    /// Returns the calls since the last time, with paths relative to the destination.
    std::vector<std::string> takeCalls() const {
        // Only the first occurrence in a call is removed: "openInstance(/tmp/x/A/b.fake, 0)"
        // becomes "openInstance(A/b.fake, 0)". A call without a path stays as it is.
        std::vector<std::string> calls = fakeExportFilter.takeCalls();
        const std::string destination = folder.path().toStdString() + '/';
        for (std::string& call : calls)
            if (const std::size_t found = call.find(destination); found != std::string::npos)
                call.erase(found, destination.size());
        return calls;
    }
    QString create(const QString& path) const {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
        return path;
    }
};

TEST_F(FileSinkTest, WritesOneFileForEachCamera) {
    const auto sink = openSink();
    std::vector<std::pair<CameraKey, std::uint64_t>> status;
    QObject::connect(sink.get(), &FileSink::sigRecordStatus,
                     [&](CameraKey camera, std::uint64_t frames) { status.emplace_back(camera, frames); });
    // Both names turn into a_b in the file names, so the second file gets the suffix _2. The
    // filter still receives the original names.
    EXPECT_EQ(sink->start(descriptions("a/b", "a\\b"), startTime),
              folder.filePath("Recording_2025-01-02_09_05_03/fake export filter"));
    EXPECT_EQ(sink->defaultRecordingName(), "Recording_2025-01-02_09_05_03");
    EXPECT_TRUE(sink->writeFrame(frame(5, 7)));
    EXPECT_TRUE(sink->writeFrame(frame(3, 8)));
    EXPECT_TRUE(sink->writeFrame(frame(5, 9)));
    // Camera 4 was not among the descriptions, so its frame is refused and leaves no trace in the
    // calls.
    EXPECT_FALSE(sink->writeFrame(frame(4, 1)));
    sink->stop();
    const std::string path = "Recording_2025-01-02_09_05_03/fake export filter/Recording_2025-01-02_09_05_03";
    // A file is opened with the first frame of its camera: camera 5 wrote first, so instance 1
    // opens before instance 0.
    EXPECT_THAT(takeCalls(), ElementsAre("createInstances(" + path + ".fake a/b:0 a\\b:0)",
                                         "openInstance(" + path + "_a_b_2.fake, 0, Monochrome 8-bit 4x2, 1)",
                                         "writeFrame(" + path + "_a_b_2.fake, 7, 1)",
                                         "openInstance(" + path + "_a_b.fake, 0, Monochrome 8-bit 4x2, 0)",
                                         "writeFrame(" + path + "_a_b.fake, 8, 0)",
                                         "writeFrame(" + path + "_a_b_2.fake, 9, 1)", "closeInstance(0)",
                                         "closeInstance(1)", "clearInstances()"));
    EXPECT_THAT(status, ElementsAre(std::pair(5, 1), std::pair(3, 1), std::pair(5, 2)));
}

TEST_F(FileSinkTest, ReusesTheFileNameIfWritingAFrameFails) {
    const auto sink = openSink(true);
    // Some network folders have names like this one.
    const QString path = sink->start(descriptions("Cam%2F%1%3"), startTime);
    EXPECT_TRUE(sink->writeFrame(frame(3, 7)));
    fakeExportFilter.results["writeFrame"] = 0;
    EXPECT_FALSE(sink->writeFrame(frame(3, 8)));
    fakeExportFilter.results.clear();
    fakeExportFilter.calls.clear();
    EXPECT_TRUE(sink->writeFrame(frame(3, 9)));
    // Frame 8 failed, so its number 2 goes to frame 9 instead of 3. The instance is not opened
    // anew.
    EXPECT_THAT(fakeExportFilter.takeCalls(),
                ElementsAre("writeFrame(" + path.toStdString() + "/Cam%2F%1%3/Image_000002.fake, 9, 0)"));
    EXPECT_TRUE(QDir(path + "/Cam%2F%1%3").exists());
}

TEST_F(FileSinkTest, WritesOneFramePerFileIfTheFormatRequiresIt) {
    fakeExportFilter.results["capabilities"] = Lumetra::ExportFilter::SingleFramePerFile;
    EXPECT_TRUE(openSink(false)->oneFramePerFile());
}

TEST_F(FileSinkTest, GivesRecordingsOfTheSameSecondDifferentNames) {
    const auto sink = openSink();
    const QString first = sink->start(descriptions(), startTime);
    sink->stop();
    const QString second = sink->start(descriptions(), startTime);
    EXPECT_NE(first, second);
    EXPECT_EQ(sink->defaultRecordingName(), "Recording_2025-01-02_09_05_03_2");
    EXPECT_TRUE(second.contains("Recording_2025-01-02_09_05_03_2/"));
}

TEST_F(FileSinkTest, ConvertsACopyOfTheFrame) {
    CameraDescriptions cameras = descriptions();
    cameras[3].conversion.push_back(Common::Conversion::Step("test filter"));
    const auto plain = frame(3, 1);
    std::fill_n(plain->frame()->getBuffer()->getData(), 8, std::uint8_t(4));
    for (const bool converts : {false, true}) {
        // Otherwise frames[0].at(0) would be the frame of the previous pass.
        fakeExportFilter.frames.clear();
        const auto sink = openSink(false, converts);
        sink->start(cameras, startTime);
        EXPECT_TRUE(sink->writeFrame(plain));
        const Common::FrameHandle written = fakeExportFilter.frames[0].at(0);
        // The test filter adds 1, so 4 becomes 5 if the sink converts.
        EXPECT_EQ(written->getBuffer()->getData()[0], converts ? 5 : 4);
        // Frames aren't copied unnecessarily.
        EXPECT_EQ(written == plain->frame(), !converts);
    }
}

TEST_F(FileSinkTest, TriesConversionsWithoutAffectingTheRecording) {
    const auto first = frame(3, 1);
    std::fill_n(first->frame()->getBuffer()->getData(), 8, std::uint8_t(4));
    for (const char* mode : {"Count", "Need light"}) {
        Common::Conversion::Step step("test filter");
        step.settings["Mode"] = Bastra::String(mode);
        CameraDescriptions cameras = descriptions();
        cameras[3].dataType = first->frame()->getDataType();
        cameras[3].conversion.push_back(step);
        fakeExportFilter.frames.clear();
        const auto sink = openSink(false, true);
        sink->tryConversions(cameras).get();
        sink->start(cameras, startTime);
        EXPECT_TRUE(sink->writeFrame(first));
        // Count is expected to give 0 for the first recorded frame, so the trial must not have
        // been counted. Need light gives the usual 4 + 1 = 5.
        EXPECT_EQ(fakeExportFilter.frames[0].at(0)->getBuffer()->getData()[0], mode[0] == 'C' ? 0 : 5)
            << mode << ": what was tried shows in the first frame";
    }
}

TEST_F(FileSinkTest, ReportsWhyItCannotRecord) {
    const auto opening = [](const QString& format, const QString& destination) {
        // The constructor loads the filter, so an unknown format or an empty destination raises
        // before a recording starts.
        return raisedText([&] { FileSink({format, destination}, Operation::Record); });
    };
    EXPECT_EQ(opening("", "/tmp"), "Failed to load recording format. Invalid filter.");
    EXPECT_EQ(opening("mp5", "/tmp"), "Failed to load recording format \"mp5\". Filter module not found.");
    EXPECT_EQ(opening("fake export filter", ""),
              "A destination folder was not provided for format \"fake export filter\"");

    const auto checking = [](const QString& destination) {
        return DestinationCheck::run(destination, "fake export filter");
    };
    // /dev/null is not a folder, so nothing can be created below it.
    EXPECT_EQ(checking("/dev/null/x"),
              "Failed to find or create recording folder \"/dev/null/x\" for format \"fake export filter\"");
    EXPECT_EQ(checking("/proc"),
              "Access is denied to the record folder \"/proc\" Obtain administrator rights "
              "and try again.");

    fakeExportFilter.results["createInstances"] = 0;
    EXPECT_EQ(raisedText([&] { openSink()->start(descriptions(), startTime); }),
              "Unable to start recording to fake export filter");
    // A failed start leaves no folder behind.
    EXPECT_TRUE(QDir(folder.path()).isEmpty());
}

TEST_F(FileSinkTest, ClosesAllOutputsEvenIfOneFails) {
    const auto sink = openSink();
    sink->start(descriptions(), startTime);
    sink->writeFrame(frame(3, 1));
    sink->writeFrame(frame(5, 1));
    takeCalls();
    // Lets the first of two outputs fail while it closes. The second must still be closed and the
    // instances cleared before the error is raised.
    fakeExportFilter.onCall = [](const std::string& call) {
        if (call == "closeInstance(0)")
            Common::raise("Drive is full.");
    };
    EXPECT_EQ(raisedText([&] { sink->stop(); }),
              "Unable to stop recording to fake export filter. Drive is full.");
    EXPECT_THAT(takeCalls(), ElementsAre("closeInstance(0)", "closeInstance(1)", "clearInstances()"));
    // The sink counts as stopped in spite of the error, so a second stop makes no calls.
    sink->stop();
    EXPECT_THAT(takeCalls(), ElementsAre());
}

TEST_F(FileSinkTest, SkipsFramesWhoseSizeDoesNotFitTheFile) {
    for (const int extra : {0, int(Lumetra::ExportFilter::OneSizePerFile)}) {
        fakeExportFilter.reset();
        fakeExportFilter.results["capabilities"] = Lumetra::ExportFilter::MultipleFramesPerFile | extra;
        theApplication->clearStatus();
        const auto sink = openSink();
        sink->start(descriptions(), startTime);
        EXPECT_TRUE(sink->writeFrame(frame(3, 1)));
        // 16 bytes make an 8x2 image instead of 4x2. Skipping is not a failure, so writeFrame
        // returns true in both passes.
        for (const unsigned number : {2, 3})
            EXPECT_TRUE(sink->writeFrame(frame(3, number, 0, 16)));
        // The first frame of camera 5 determines the size for its file, so it is written in both
        // passes although camera 3 may have to skip that size.
        EXPECT_TRUE(sink->writeFrame(frame(5, 4, 0, 16)));
        EXPECT_TRUE(sink->writeFrame(frame(3, 5)));
        using Numbers = std::vector<std::uint64_t>;
        EXPECT_EQ(writtenNumbers(0), extra ? Numbers({1, 5}) : Numbers({1, 2, 3, 5}));
        EXPECT_EQ(writtenNumbers(1), Numbers({4}));
        EXPECT_EQ(shownMessage(), extra ? "Camera \"Cam 1\" is not recorded as \"fake export filter\" until "
                                          "its images are \"Monochrome "
                                          "8-bit 4x2\" again, or another recording begins. They have changed "
                                          "to \"Monochrome 8-bit 8x2\"."
                                        : "");
    }
}

TEST_F(FileSinkTest, DoesNotConvertFramesIfTheFormatNeedsNoImages) {
    fakeExportFilter.results["needsImageData"] = 0;
    CameraDescriptions cameras = descriptions();
    Common::Conversion::Step step("test filter");
    // Raise makes the step fail when it runs, so a successful write shows that it was left out.
    step.settings["Mode"] = Bastra::String("Raise");
    cameras[3].conversion.push_back(step);
    const auto sink = openSink(false, true);
    sink->start(cameras, startTime);
    EXPECT_TRUE(sink->writeFrame(frame(3, 1)));
}

TEST_F(FileSinkTest, RenamesAllFilesOfARecording) {
    const auto sink = openSink();
    const auto filesAfter = [&](const QString& newName) {
        return QDir(sink->rename(newName)).entryList(QDir::Files).join(' ');
    };
    const QString path = sink->start(descriptions(), startTime);
    sink->stop();
    const QString name = sink->defaultRecordingName();
    for (const QString ending : {".fake", "_Cam 1.fake", "_Cam 2.fake", "_Cam 2_2.fake"})
        create(path + '/' + name + ending);
    EXPECT_EQ(sink->rename(name), path);

    EXPECT_EQ(filesAfter("New"), "New.fake New_Cam 1.fake New_Cam 2.fake New_Cam 2_2.fake");
    // A new name that already has the ending doesn't get it twice: the first file is x.fake, not
    // x.fake.fake. After a camera's suffix the ending is still added.
    EXPECT_EQ(filesAfter("x.fake"), "x.fake x.fake_Cam 1.fake x.fake_Cam 2.fake x.fake_Cam 2_2.fake");
    EXPECT_EQ(filesAfter("a/b"), "a_b.fake a_b_Cam 1.fake a_b_Cam 2.fake a_b_Cam 2_2.fake");
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot), QStringList("a_b"));
    EXPECT_EQ(sink->defaultRecordingName(), name);

    // Simulate that the recording's other format has renamed their common folder.
    QFile::rename(folder.filePath("a_b"), folder.filePath("z"));
    // The old folder is gone and z exists already. The sink still finds its files there and only
    // has to rename them from a_b to z.
    EXPECT_EQ(filesAfter("z"), "z.fake z_Cam 1.fake z_Cam 2.fake z_Cam 2_2.fake");

    // An existing folder is not merged into: the recording keeps its path, and the user is told
    // why.
    QDir(folder.path()).mkdir("taken");
    EXPECT_EQ(sink->rename("taken"), folder.filePath("z/fake export filter"));
    EXPECT_EQ(shownMessage(), "Failed to name the file/folder at \"" + folder.filePath("z") +
                                  "\". The default file/folder names will be used. There is already a "
                                  "folder with that name.");
}

} // namespace
