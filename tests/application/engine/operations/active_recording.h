/*
 * Provides a fixture for export tests that need an open recording without a file on disk.
 * `addStream` describes a stream in the active recording and registers it as a review camera
 * backed by the shared `reader`, which makes frames on demand. `request` then builds the settings
 * for an export through the fake filter, and `exported` tells which frames arrived there. Streams
 * have to be added after `install`, which starts with an empty list.
 */
#pragma once

#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/engine/operations/export_settings.h"
#include "common/data/video_data_type.h"
#include "tests/application/engine/operations/operations_test.h"

#include <atomic>
#include <functional>

/// Reads a recording whose frames are made when they are asked for: 100 in a second, each filled
/// with its number.
struct RecordedFrames : Ostrel::FileSink {
    /// 2024-05-01 13:45:12.5
    static constexpr Common::Timestamp firstTime{133590447125000000};
    static constexpr std::int64_t distance = Common::Timestamp::ticksPerSecond / 100;

    RecordedFrames() : FileSink({memoryFormat, "", 0, false, false}, Ostrel::Operation::Review) {}

    /// Runs before a frame is read; what it raises is the answer.
    std::function<void(std::uint64_t number)> onRead;
    // Counts the reads of all streams together, including those that raise or find nothing.
    std::atomic<int> readFrames = 0;
    /// From this one on nothing can be read.
    std::uint64_t firstMissing = ~std::uint64_t(0);

    static Common::Timestamp timeOf(std::uint64_t number) {
        return firstTime + distance * std::int64_t(number);
    }
    static Common::DataTypeHandle dataType() {
        return Common::VideoDataType::create(8, 4, 4, 2, Common::VideoFormat::Monochrome);
    }

    // Rounds down to the frame at or before the time: 2.5 distances after `firstTime` gives 2.
    // Earlier times give 0, and there is no upper limit, not even `firstMissing`.
    bool frameNumberAtTime(int, Common::Timestamp time, std::uint64_t* number, Common::Timestamp*) override {
        *number = time < firstTime ? 0 : std::uint64_t((time - firstTime) / distance);
        return true;
    }
    // The time is filled in even for a missing frame; only the result tells the two apart.
    bool frameTime(int, std::uint64_t number, Common::Timestamp* time) override {
        *time = timeOf(number);
        return number < firstMissing;
    }
    Common::FrameHandle readFrame(int, std::uint64_t number) override {
        ++readFrames;
        // Comes before the check for missing frames, so a test can also raise or wait on one of
        // those.
        if (onRead)
            onRead(number);
        if (number >= firstMissing)
            return {};
        const Common::BufferHandle buffer = Common::Buffer::create(8);
        // The fill value wraps at 256, so frame 300 is filled with 44, while the frame itself
        // carries the full number.
        std::fill_n(buffer->getData(), 8, std::uint8_t(number));
        return Common::Frame::create(dataType(), buffer, timeOf(number), number);
    }
};

/// The whole engine with a recording open for review, and the fake format to export it to.
class ActiveRecordingTest : public OperationsTest {
protected:
    struct Person : TestPerson {
        Overwrite overwrite(const QString& path) override {
            asked += path;
            return answer;
        }
        // Refuses by default, so a test that wants a file replaced has to change it first.
        Overwrite answer = Overwrite::No;
    };

    void SetUp() override {
        OperationsTest::SetUp();
        install(std::make_unique<TestRecordings>());
        // The installed `Questions` owns the object; `person` merely lets a test set the answer
        // and must not be deleted.
        Ostrel::Questions::install(std::unique_ptr<Ostrel::Questions>(person = new Person));
        filter = openFilter("fake export filter");
    }
    void TearDown() override {
        // The filter was given a plain pointer to the application, so it is released before the
        // base class tears down.
        filter.reset();
        OperationsTest::TearDown();
    }
    // A test may call this again with its own `TestRecordings`. The pointer is taken before the
    // move empties `installed`, and the new active recording has no streams.
    void install(std::unique_ptr<TestRecordings> installed) {
        recordings = installed.get();
        Ostrel::Recordings::install(std::move(installed));
        recordings->active = boost::make_shared<Ostrel::RecordingInfo>();
        recordings->active->name = "Recording_2024-05-01_13_45_10";
        recordings->active->cameraData =
            boost::make_shared<std::vector<Lumetra::ExportFilter::CameraDataHandle>>();
    }

    static Ostrel::ExportFilterWrapper::Handle openFilter(const QString& label) {
        return boost::make_shared<Ostrel::ExportFilterWrapper>(
            label,
            Ostrel::Application::modulePath(Ostrel::Application::FileFilter, "fake_export_filter", false),
            Ostrel::theApplication.get(), Ostrel::Operation::Export);
    }
    /// Its key is its place, from 1.
    Lumetra::ExportFilter::CameraDataHandle addStream(const QString& name, std::uint64_t frames,
                                                      const char* conversionFilter = nullptr) {
        const auto stream = boost::make_shared<Lumetra::ExportFilter::CameraData>();
        // Taken before the stream is appended, so the first one gets 0.
        stream->stream = int(recordings->active->cameraData->size());
        stream->name = name;
        stream->frameCount = frames;
        // The last frame is number `frames - 1`: three frames end two distances after `firstTime`.
        // Without frames that subtraction would wrap around, so both times keep their defaults.
        if (frames > 0) {
            stream->firstTime = RecordedFrames::firstTime;
            stream->lastTime = RecordedFrames::timeOf(frames - 1);
        }
        if (conversionFilter)
            stream->conversion.push_back({conversionFilter});
        stream->dataType = RecordedFrames::dataType();
        recordings->active->cameraData->push_back(stream);
        // Each stream shares the one reader, so `onRead` and `firstMissing` affect them all, and
        // the reader itself does not know `frameCount`.
        application->cameraManager()->addReviewCamera(stream, reader);
        return stream;
    }
    // Makes new settings on each call, so a test can alter them without touching another request.
    // They share ownership of `filter`.
    Ostrel::ExportSettingsHandle request(const std::set<Ostrel::CameraKey>& cameras = {}) const {
        const auto settings = boost::make_shared<Ostrel::ExportSettings>();
        settings->format = filter->label();
        settings->filter = filter;
        settings->folder = folder.path();
        settings->cameras = cameras;
        return settings;
    }
    /// The numbers of the frames in an output, in the order in which they were written.
    static std::vector<std::uint64_t> exported(int instance) {
        // The lock covers the copying, so this can be called while an export is still writing; the
        // result is then what has arrived so far.
        const std::lock_guard lock(fakeExportFilter.mutex);
        std::vector<std::uint64_t> numbers;
        for (const Common::FrameHandle& frame : fakeExportFilter.frames[instance])
            numbers.push_back(frame->getFrameNumber());
        return numbers;
    }

    Person* person = nullptr;
    const boost::shared_ptr<RecordedFrames> reader = boost::make_shared<RecordedFrames>();
    Ostrel::ExportFilterWrapper::Handle filter;
};
