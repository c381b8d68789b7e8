/*
 * Extends the engine test with an open recording whose streams the test describes itself. SetUp
 * adds and opens a recording without cameras; each addStream then appends a description and
 * registers a camera with the shared reader. request builds the settings for exporting them with
 * the loaded filter, and exported tells which frames reached an output. Questions about
 * overwriting are answered by a person whose answer the test can change.
 */
#pragma once

#include "application/engine/export/export_settings.h"
#include "application/engine/hosting/export_filter_wrapper.h"
#include "tests/application/engine/operations_test.h"
#include "tests/application/engine/recording/recorded_frames.h"

#include <QCoreApplication>

/// Runs the complete engine with a recording that is open for review and can be exported to the fake format.
class ActiveRecordingTest : public OperationsTest {
protected:
    struct Person : TestPerson {
        Overwrite overwrite(const QString& path) override {
            asked += path;
            return answer;
        }
        Overwrite answer = Overwrite::No;
    };

    void SetUp() override {
        OperationsTest::SetUp();
        recording->name = "Recording_2024-05-01_13_45_10";
        // The test program itself, a file that certainly exists.
        recording->path = QCoreApplication::applicationFilePath();
        recording->reader = reader;
        recording->cameraData = boost::make_shared<std::vector<Lumetra::ExportFilter::CameraDataHandle>>();
        recordings->addRecording(recording->name, recording);
        ASSERT_TRUE(recordings->openRecording(recording->name));
        Ostrel::Questions::install(std::unique_ptr<Ostrel::Questions>(person = new Person));
        filter = openFilter("fake export filter");
    }
    void TearDown() override {
        // Released before the application that it was created with closes.
        filter.reset();
        OperationsTest::TearDown();
    }

    static Ostrel::ExportFilterWrapper::Handle openFilter(const QString& label) {
        return boost::make_shared<Ostrel::ExportFilterWrapper>(
            label,
            Ostrel::Application::modulePath(Ostrel::Application::FileFilter, "fake_export_filter", false),
            Ostrel::theApplication.get(), Ostrel::Operation::Export);
    }
    /// Adds a stream to the recording. The key of its camera is its position, starting at 1.
    Lumetra::ExportFilter::CameraDataHandle addStream(const QString& name, std::uint64_t frames,
                                                      const char* conversionFilter = nullptr) {
        const auto stream = boost::make_shared<Lumetra::ExportFilter::CameraData>();
        // Taken before the stream is appended, so it counts from 0: the first stream is 0 and its
        // camera is 1.
        stream->stream = int(recording->cameraData->size());
        stream->name = name;
        stream->frameCount = frames;
        // With 0 frames, frames - 1 would wrap around to the largest number, so the times of an
        // empty stream are not set.
        if (frames > 0) {
            stream->firstTime = RecordedFrames::firstTime;
            stream->lastTime = RecordedFrames::timeOf(frames - 1);
        }
        if (conversionFilter)
            stream->conversion.push_back({conversionFilter});
        stream->dataType = RecordedFrames::dataType();
        recording->cameraData->push_back(stream);
        application->cameraManager()->addReviewCamera(stream, reader);
        return stream;
    }
    // An export goes to the same temporary folder as recordings. Without an argument, the set of
    // cameras is empty.
    Ostrel::ExportSettingsHandle request(const std::set<Ostrel::CameraKey>& cameras = {}) const {
        const auto settings = boost::make_shared<Ostrel::ExportSettings>();
        settings->format = filter->label();
        settings->filter = filter;
        settings->folder = folder.path();
        settings->cameras = cameras;
        return settings;
    }
    /// Returns the numbers of the frames in an output, in the order in which they were written.
    static std::vector<std::uint64_t> exported(int instance) {
        const std::lock_guard lock(fakeExportFilter.mutex);
        std::vector<std::uint64_t> numbers;
        for (const Common::FrameHandle& frame : fakeExportFilter.frames[instance])
            numbers.push_back(frame->getFrameNumber());
        return numbers;
    }

    // Hides the member of the base class, which still points to the person that SetUp has
    // replaced.
    Person* person = nullptr;
    // Only the pointer is constant; addStream changes the object behind it.
    const boost::shared_ptr<Ostrel::RecordingInfo> recording = boost::make_shared<Ostrel::RecordingInfo>();
    const boost::shared_ptr<RecordedFrames> reader = boost::make_shared<RecordedFrames>();
    Ostrel::ExportFilterWrapper::Handle filter;
};
