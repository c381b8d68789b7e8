/*
 * Runs single cameras against fake drivers, a fake codec and a fake recording, and checks what
 * they report, emit and return. Live tests script the driver's frames, prepare the camera, and let
 * an acquisition pass the frames to a listener, while start and stop calls tell the camera which
 * operation it takes part in. Other tests cover settings, conversion and compression without
 * running an acquisition. The tests at the end build a review camera from a stream description and
 * a recording instead of a driver.
 */
#include "application/engine/cameras/camera.h"

#include "application/engine/cameras/frame_drop_check.h"
#include "application/engine/hosting/compression_filter.h"
#include "application/engine/recording/file_sink.h"
#include "application/engine/settings.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/system/text.h"
#include "tests/application/engine/cameras/live_camera.h"
#include "tests/application/engine/hosting/fake_camera_services.h"
#include "tests/application/engine/running_application.h"
#include "tests/print_qt.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <chrono>

using namespace Ostrel;
using namespace testing;
using namespace std::chrono_literals;
using Common::VideoDataType;
using Common::VideoFormat;

namespace {

// The key is 7, so operations started or stopped with key 7 are meant for this camera.
CameraHandle openCamera(const Camera::Settings& settings) {
    return boost::make_shared<Camera>(7, settings, 0);
}

// Lost frames

TEST(FrameDropCheck, CountsMissingFramesInAGap) {
    struct Case {
        double rate;
        int milliseconds;
        std::uint64_t missing;
    };
    // Times are in units of 100 ns, so 10'000 make a millisecond. At 100 frames per second, 14 ms
    // is close enough to one interval to count as no loss, while 35 ms is 3.5 intervals and counts
    // as 3 missing frames. A step back in time, an implausibly high rate and an unknown rate of 0
    // yield no loss.
    for (const Case& c :
         {Case{100, 10, 0}, {100, 14, 0}, {100, 35, 3}, {100, -50, 0}, {2e6, 10, 0}, {0, 10, 0}}) {
        FrameDropCheck check;
        const Common::Timestamp first(10'000'000);
        // The first frame has no predecessor to measure a gap from.
        EXPECT_EQ(check.missingBefore(first, c.rate), 0u);
        EXPECT_EQ(check.missingBefore(first + c.milliseconds * 10'000, c.rate), c.missing) << c.milliseconds;
        EXPECT_EQ(check.total(), c.missing);
    }
}

TEST(Camera, ReportsFrameDropsAsConfigured) {
    // Send a frame every 10 ms until the driver's frame rate counts as measured, which takes 3 s. Then leave
    // two gaps.
    constexpr int frames = 350;
    constexpr std::uint64_t millisecond = 10'000;
    std::deque<FakeCamera::Response> responses;
    for (std::uint32_t i = 1; i <= frames; ++i)
        responses.push_back({1, i, 10 * i * millisecond, 10ms});
    // The regular frames end at 3500 ms. Frame 351 therefore follows a gap of 1.5 s and frame 352
    // one of 2 s, which gives each recording two losses to report.
    responses.push_back({1, frames + 1, 5000 * millisecond});
    responses.push_back({1, frames + 2, 7000 * millisecond});

    const RunningApplication application;
    CameraHandle cameras[2];
    std::unique_ptr<Acquire> acquisitions[2];
    FrameNotes notes[2];
    int statusChanges = 0;
    // The record settings belong to the whole application and are replaced for the second camera
    // while the first is already recording. Each camera therefore has to keep the setting that
    // applied when its own recording started.
    const auto startRecording = [&](int i) {
        Application::RecordSettings record;
        record.FrameDropLog = i == 0 ? record.FirstDrop : record.EveryDrop;
        application->setRecordSettings(record);
        cameras[i]->onStartOperation(Operation::Record, 7);
    };
    for (int i = 0; i < 2; ++i) {
        const std::string name = i == 0 ? "first" : "all";
        fakeCamera(name).responses = responses;
        cameras[i] = openCamera(fakeCameraSettings(QString::fromStdString(name)));
        EXPECT_EQ(cameras[i]->statusText(), "Camera not detected.");
        QObject::connect(cameras[i].get(), &Camera::sigStatusChanged,
                         [&](Camera::Status status, const QString& text, bool present, double rate) {
                             EXPECT_EQ(status, Camera::Status::Detected);
                             EXPECT_EQ(text, "");
                             EXPECT_TRUE(present);
                             EXPECT_GT(rate, 0);
                             ++statusChanges;
                         });
        ASSERT_TRUE(cameras[i]->prepareAcquisition(true, false));
        startRecording(i);
        acquisitions[i] = std::make_unique<Acquire>(cameras[i], true);
        // The listener is attached before the release because the waits below count frames from
        // the very first one.
        acquisitions[i]->addFrameListener(&notes[i]);
        acquisitions[i]->release();
    }
    ASSERT_TRUE(waitFor([&] { return notes[0].waitForFrames(0).size() >= frames; }));
    // The counter is shared by both cameras, so this is the sum of their status signals.
    EXPECT_GE(statusChanges, 4);
    // Stops in two steps: first the announcement, with key 0, then the end of this camera's own
    // recording. The messages are read after both steps, so they include the totals.
    const auto endRecordings = [&] {
        for (const CameraHandle& camera : cameras) {
            camera->onStopOperation(Operation::StoppingRecord, 0);
            camera->onStopOperation(Operation::Record, 7);
        }
    };
    for (int i = 0; i < 2; ++i)
        notes[i].waitForFrames(frames + 2);
    endRecordings();
    const QStringList first = application.messages();

    // Start the next recording while the cameras continue to send frames.
    for (int i = 0; i < 2; ++i) {
        startRecording(i);
        FakeCamera& driver = fakeCamera(i == 0 ? "first" : "all");
        // The driver's own thread uses the responses and flags as well, so they are changed under
        // its mutex.
        std::unique_lock lock(driver.mutex);
        // Wait until the driver is waiting for a frame. `isStopped` then ends this wait, and the driver
        // continues with these responses.
        driver.changed.wait(lock, [&] { return driver.isFetching; });
        // The gaps before these frames are 10, 1000, 100, 100 and 1000 ms. The loss at 8010 is
        // reported, those at 8110 and 8210 fall within a second of it, and the one at 9210 is
        // reported again. With the total, that makes three messages for camera "all" and two for
        // "first".
        for (const std::uint64_t time : {7010, 8010, 8110, 8210, 9210})
            driver.responses.push_back({1, 1, time * millisecond});
        driver.isStopped = true;
        driver.changed.notify_all();
    }
    for (int i = 0; i < 2; ++i)
        notes[i].waitForFrames(frames + 7);
    endRecordings();
    // Skips the messages of the first recording, which are checked separately at the end.
    const QStringList second = application.messages().mid(first.size());
    // Camera "first" reports only the first loss, and camera "all" at most one loss per second. Both also
    // report the total.
    EXPECT_EQ(second.filter("for camera first").size(), 2) << second.join('\n').toStdString();
    EXPECT_EQ(second.filter("for camera all").size(), 3) << second.join('\n').toStdString();
    for (int i = 0; i < 2; ++i) {
        // The acquisition has to be gone before the camera's driver is told to end.
        acquisitions[i].reset();
        cameras[i]->endAcquisition();
    }

    std::vector<std::string> messages;
    for (const QString& message : first)
        messages.push_back(message.toStdString());
    // The number of lost frames is left open because it depends on the measured rate. The frame
    // number and camera are fixed.
    const auto drop = [](int frame, const char* camera) {
        return AllOf(StartsWith("Potential frame drop of "),
                     EndsWith(Common::text(" frame(s) at frame ", frame, " for camera ", camera)));
    };
    const auto total = [](const char* camera) {
        return AllOf(StartsWith("Total potential loss of "),
                     EndsWith(Common::text(" frame(s) found in this recording for camera ", camera)));
    };
    // Two cameras report independently, so the order between them isn't defined. Camera "first"
    // has no message for frame 352, although it lost frames there too.
    EXPECT_THAT(messages, UnorderedElementsAre(drop(351, "first"), total("first"), drop(351, "all"),
                                               drop(352, "all"), total("all")));
}

TEST(Camera, CountsDroppedFramesUsingTheRateBeforeTheGap) {
    constexpr std::uint32_t frames = 350;
    constexpr std::uint64_t millisecond = 10'000;
    FakeCamera& driver = fakeCamera("gap");
    for (std::uint32_t i = 1; i <= frames; ++i)
        driver.responses.push_back({1, i, 10 * i * millisecond, 10ms});
    // The timestamp is 5500 ms, 2 s after the last regular frame, and the driver also really waits
    // for 2 s. That leaves time to read the frame rate before this frame arrives.
    driver.responses.push_back({1, frames + 1, (10 * frames + 2000) * millisecond, 2000ms});

    const RunningApplication application;
    Application::RecordSettings record;
    record.FrameDropLog = record.EveryDrop;
    application->setRecordSettings(record);
    const CameraHandle camera = openCamera(fakeCameraSettings("gap"));
    ASSERT_TRUE(camera->prepareAcquisition(true, false));
    camera->onStartOperation(Operation::Record, 7);
    FrameNotes notes;
    // Declared after its listener, so it is destroyed first.
    Acquire acquisition(camera, true);
    acquisition.addFrameListener(&notes);
    acquisition.release();
    ASSERT_TRUE(waitFor([&] { return notes.waitForFrames(0).size() >= frames; }));
    // Has to be read during the 2 s pause: once the late frame has arrived, the gap would lower
    // the measured rate.
    const double rate = camera->frameRate(false);
    ASSERT_TRUE(waitFor([&] { return !application.messages().isEmpty(); }));
    // The fifth word of "Potential frame drop of N frame(s)" is the count. A gap of 2 s loses
    // about twice the rate, for example nearly 200 frames at 100 per second, where this asks for
    // more than 180. Had the gap itself entered the rate, the count would be far lower.
    EXPECT_GT(application.messages()[0].section(' ', 4, 4).toInt(), 1.8 * rate)
        << application.messages()[0].toStdString();
    acquisition.removeFrameListener(&notes);
}

// State

TEST(Camera, UpdatesItsStateWhenOperationsStartAndStop) {
    const CameraHandle camera = openCamera(fakeCameraSettings("followed"));
    std::vector<CameraState> states;
    QObject::connect(camera.get(), &Camera::sigStateChanged,
                     [&](const CameraState& state) { states.push_back(state); });
    // Key 8 belongs to another camera, so this call must not add a state. The first expected state
    // comes from the next call.
    camera->onStartOperation(Operation::Live, 8);
    camera->onStartOperation(Operation::Live, 7);
    camera->onStartOperation(Operation::Record, 7);
    camera->onPauseRecord(7, true);
    // This call and the next one together yield a single state, in which recording and paused are
    // both cleared while the live view continues.
    camera->onStopOperation(Operation::StoppingRecord, 0);
    camera->onStopOperation(Operation::Record, 7);
    camera->onStopOperation(Operation::Live, 7);
    camera->onStartOperation(Operation::Review, 7);
    // Exporting takes the place of reviewing, and stopping the export doesn't bring the review
    // back.
    camera->onStartOperation(Operation::Export, 7);
    camera->onStopOperation(Operation::Export, 7);
    // live, recording, paused, reviewing, exporting
    const CameraState expected[] = {{true, false, false, false, false},  {true, true, false, false, false},
                                    {true, true, true, false, false},    {true, false, false, false, false},
                                    {false, false, false, false, false}, {false, false, false, true, false},
                                    {false, false, false, false, true},  {false, false, false, false, false}};
    // With both ends given, std::equal also compares the lengths, so a superfluous or absent
    // signal fails the test.
    EXPECT_TRUE(std::equal(states.begin(), states.end(), std::begin(expected), std::end(expected)));
}

TEST(Camera, PreparesItsDriverForLiveViewOrRecording) {
    FakeCamera& driver = fakeCamera("started");
    const CameraHandle camera = openCamera(fakeCameraSettings("started"));
    // Opening the camera has already made calls to the driver, which aren't part of this test.
    driver.calls.clear();
    camera->notifyDriverBeforePrepare(false);
    EXPECT_TRUE(camera->prepareAcquisition(false, false));
    camera->notifyDriverStarted(false);
    camera->endAcquisition();
    // The camera now takes part in a recording, so the driver is prepared for recording even
    // though the argument below asks for live view. This matters when an acquisition is rebuilt
    // midway.
    camera->onStartOperation(Operation::Record, 7);
    EXPECT_TRUE(camera->prepareAcquisition(false, false)) << "made anew during a recording";
    camera->endAcquisition();
    EXPECT_THAT(driver.calls, ElementsAre("sdNotify 14", "sdPrepareRecord live", "sdNotify 24", "sdEndRecord",
                                          "sdPrepareRecord", "sdEndRecord"));
}

TEST(Camera, NumbersFramesFromZeroAfterOtherCamerasStopRecording) {
    fakeCamera("joining").period = 1ms;
    const CameraHandle camera = openCamera(fakeCameraSettings("joining"));
    // Another camera's recording ends before this one has started. That must not affect the
    // numbering of the frames that follow.
    camera->onStopOperation(Operation::StoppingRecord, 0);
    ASSERT_TRUE(camera->prepareAcquisition(true, false));
    // Returns -1 if there is no frame, so that a failed read isn't taken for frame 0.
    const auto nextNumber = [&] {
        const Common::FrameHandle frame = camera->nextFrame();
        return frame ? std::int64_t(frame->getFrameNumber()) : -1;
    };
    EXPECT_EQ(nextNumber(), 0) << "recorded, although the recording is only announced afterwards";
    camera->onStartOperation(Operation::Record, 7);
    // The start of the recording doesn't reset the counter, otherwise the frame before it and this
    // one would share number 0.
    EXPECT_EQ(nextNumber(), 1);
    camera->endAcquisition();
}

TEST(Camera, ReportsWhyItCannotStart) {
    const RunningApplication application;
    fakeCamera("refusing").arms = false;
    const CameraHandle camera = openCamera(fakeCameraSettings("refusing"));
    // The second argument keeps the failure quiet: the call returns false without a message.
    EXPECT_FALSE(camera->prepareAcquisition(false, true));
    EXPECT_EQ(application.messages(), QStringList());
    fakeCamera("refusing").error = u"no cable";
    EXPECT_FALSE(camera->prepareAcquisition(false, false));
    EXPECT_EQ(application.messages(), QStringList("refusing: Unable to start streaming: no cable"));
    // If the user hasn't selected a camera, an error is shown only for recordings.
    fakeCamera("refusing").error = Common::toUtf16(DeviceDriver::noCameraSelected);
    EXPECT_FALSE(camera->prepareAcquisition(false, false));
    // The reason stays available to callers even when no message is shown.
    EXPECT_EQ(camera->startError(), "Unable to start streaming: No camera is selected.");
    EXPECT_EQ(application.messages().size(), 1);
    EXPECT_FALSE(camera->prepareAcquisition(true, false));
    EXPECT_EQ(application.messages().size(), 2);
}

// Settings

TEST(Camera, StoresSettingsChangedInTheDriversDialog) {
    FakeCameraServices& services = FakeCameraServices::installNew();
    FakeCamera& driver = fakeCamera("configured");
    const CameraHandle camera = openCamera(fakeCameraSettings("configured"));
    int changes = 0;
    QObject::connect(camera.get(), &Camera::sigChanged, [&] { ++changes; });
    // The driver's configuration is still the stored one, so nothing is signalled.
    camera->updateDriverSettings();
    EXPECT_EQ(changes, 0);

    // Called with the name of each driver function while it runs. It plays the user who changes a
    // value in the open dialog, and checks that the camera was already held by then and not yet
    // released.
    driver.during = [&](const std::string& function) {
        if (function != "sdShowDialog")
            return;
        EXPECT_THAT(services.calls, ElementsAre("hold 7"));
        driver.config[1] = 9;
    };
    camera->configureDriver();
    // The hook refers to local variables of this test, and the fake driver is kept under its name,
    // so the hook is removed before they go out of scope.
    driver.during = nullptr;
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(camera->settings().DriverSettings[1], 9);
    // The configuration is kept in two places, which have to agree after the dialog.
    EXPECT_EQ(camera->settings().DeviceInfo.hostConfigCopy[1], 9);
    EXPECT_EQ(services.calls.back(), "release 7");
    CameraServices::install(nullptr);
}

TEST(Camera, EmitsSignalsOnlyWhenAValueChanges) {
    const CameraHandle camera = openCamera(fakeCameraSettings("changing"));
    std::string received;
    QObject::connect(camera.get(), &Camera::sigChanged, [&] { received += "changed "; });
    QObject::connect(camera.get(), &Camera::sigLiveSettingsChanged, [&] { received += "live "; });
    QObject::connect(camera.get(), &Camera::sigConversionChanged, [&] { received += "conversion "; });
    QObject::connect(camera.get(), &Camera::sigExportConversionChanged, [&] { received += "export "; });
    QObject::connect(camera.get(), &Camera::sigSelectionChanged, [&] { received += "selection "; });
    // These three calls set the values the camera already has.
    camera->setName("changing");
    camera->setExportConversion({});
    camera->setSelected(false);
    EXPECT_EQ(received, "");
    Common::Conversion::Sequence sequence;
    sequence.push_back({"test_filter"});
    camera->setName("changed");
    camera->setMaxDisplayFrameRate(10);
    camera->setConversion(sequence);
    camera->setExportConversion(sequence);
    camera->setSelected(true);
    // The text records the order as well as the number of signals. Five calls give six words, so
    // one of the calls emits more than one signal.
    EXPECT_EQ(received, "changed live conversion export changed selection ");
}

// Conversion and compression

TEST(Camera, ProposesAConversionForItsPixelFormat) {
    // Builds a small 8-bit image type, 4 pixels wide in rows of 8 bytes, and returns just the
    // names of the proposed steps.
    const auto proposed = [](VideoFormat format, unsigned packType, const QStringList& filters) {
        const Common::DataTypeHandle type = VideoDataType::create(8, 4, 8, 2, format);
        type->getMutableAttribute(Common::DataType::Attribute::PackType) = packType;
        std::vector<std::string> names;
        for (const Common::Conversion::Step& step : Camera::defaultConversionFor(type, filters))
            names.push_back(step.name.c_str());
        return names;
    };
    EXPECT_THAT(proposed(VideoFormat::Monochrome, 0, {}), ElementsAre());
    EXPECT_THAT(proposed(VideoFormat::BayerGrbg, 0, {}), ElementsAre("debayer"));
    // The order matters: packed data is unpacked before its colours are converted, and the
    // additional filter comes last.
    EXPECT_THAT(proposed(VideoFormat::Yuv422, 1, {"flip"}), ElementsAre("Unpack", "yuvcvt", "flip"));
    // Without a data type nothing is proposed, not even the additional filter.
    EXPECT_TRUE(Camera::defaultConversionFor({}, {"flip"}).empty());
}

TEST(Camera, IgnoresAFailingConversionWithAWarning) {
    const RunningApplication application;
    Camera::Settings settings = fakeCameraSettings("converted");
    settings.Conversion.push_back({"test_filter"});
    EXPECT_TRUE(openCamera(settings)->dataType(true));
    EXPECT_EQ(application.messages(), QStringList());

    Common::Setting::Values values;
    values["Mode"] = Bastra::String("Throw");
    // Appended after a step that works on its own, so one failing step is enough to put the whole
    // sequence out of use.
    settings.Conversion.push_back({"test_filter", values});
    const CameraHandle camera = openCamera(settings);
    ASSERT_TRUE(camera->dataType(true));
    // The camera falls back to the unconverted type instead of having none.
    EXPECT_TRUE(camera->dataType(true)->equals(camera->dataType(false)));
    EXPECT_THAT(application.messages().value(0).toStdString(),
                StartsWith("The new datatype cannot work for camera converted.  All"));
}

TEST(Camera, StartsOnlyIfItsCompressionFilterSupportsTheFormat) {
    const RunningApplication application;
    Camera::Settings settings = fakeCameraSettings("compressed");
    // Left-over settings without a filter. Choosing a filter has to replace them with the
    // configuration that this filter reports.
    settings.CompressionFilterSettings[0] = 42;
    const CameraHandle camera = openCamera(settings);
    EXPECT_FALSE(camera->description().compression);

    camera->setCompressionFilter("fake_codec.dll");
    EXPECT_EQ(camera->compressionFilterName(), "Fake codec");
    ASSERT_TRUE(camera->description().compression);
    EXPECT_EQ(camera->description().compression->module, "fake_codec.dll");
    EXPECT_EQ(camera->settings().CompressionFilterSettings, camera->description().compression->config)
        << "those of the filter before it";
    EXPECT_EQ(application.messages(), QStringList());

    // The codec doesn't support rows with padding.
    fakeCamera("padded").setFormat(VideoDataType::create(8, 60, 64, 48, VideoFormat::Monochrome));
    settings = fakeCameraSettings("padded");
    settings.CompressionFilterModule = "fake_codec.dll";
    const CameraHandle padded = openCamera(settings);
    EXPECT_FALSE(padded->description().compression);
    // Fails quietly because of the second argument. The next call fails for the same reason with a
    // message, so exactly one is expected.
    EXPECT_FALSE(padded->prepareAcquisition(false, true));
    EXPECT_FALSE(padded->prepareAcquisition(false, false));
    EXPECT_EQ(application.messages(),
              QStringList("padded: Unable to start acquisition with the current compression filter. \"Fake "
                          "codec\" can't compress images of the type \"Monochrome 8-bit 60x48\"."));
    // The filter was the sole obstacle: without it the padded format can be acquired.
    padded->clearCompressionFilter();
    EXPECT_TRUE(padded->prepareAcquisition(false, false));
}

// Recorded streams

/// A recording with a single frame, which is compressed and has the number 3 and the time 30.
struct CompressedRecording : FileSink {
    CompressedRecording() : FileSink(Settings{memoryFormat, {}}, Operation::Review) {}

    // Fills in the number and time even when it returns false, so callers have to go by the
    // result. It succeeds for stream 4 from time 30 on: time 29 finds no frame, time 31 finds
    // frame 3.
    bool frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* frameNumber,
                           Common::Timestamp* frameTime) override {
        *frameNumber = 3;
        *frameTime = Common::Timestamp(30);
        return stream == 4 && time >= *frameTime;
    }
    // Serves the same frame for any stream and returns null for numbers other than 3.
    Common::FrameHandle readFrame(int, std::uint64_t frameNumber) override {
        return frameNumber == 3 ? frame : nullptr;
    }

    Common::FrameHandle frame;
};

class ReviewCameraTest : public Test {
protected:
    // A short-lived live camera supplies the description, including the codec and its
    // configuration, so that the stream looks like one written by a recording. The image is then
    // compressed by a filter made from that same module. Both members used here are initialized
    // before this body runs.
    ReviewCameraTest() {
        const CameraHandle live = openCamera(fakeCameraSettings("recorded"));
        live->setCompressionFilter("fake_codec.dll");
        *stream = live->description();
        stream->stream = 4;
        const auto image = Common::Buffer::create(64 * 48);
        // A uniform value, so that the decompressed image can be checked byte by byte.
        std::memset(image->getData(), 9, image->getSize());
        CompressionFilter filter(0, stream->compression->module, nullptr);
        // The filter needs the format before it can compress a frame of it.
        filter.setDataType(stream->dataType);
        recording->frame = filter.compress(
            Common::Frame::create(stream->dataType, image, Common::Timestamp(30), 3), true, nullptr);
    }

    RunningApplication application;
    // The handle is constant but the description isn't. The cameras are built from this shared
    // object, so a test can change it before creating another one.
    const Lumetra::ExportFilter::CameraDataHandle stream =
        boost::make_shared<Lumetra::ExportFilter::CameraData>();
    const boost::shared_ptr<CompressedRecording> recording = boost::make_shared<CompressedRecording>();
};

TEST_F(ReviewCameraTest, ReadsAndDecompressesRecordedFrames) {
    const CameraHandle camera = boost::make_shared<Camera>(stream, recording);
    // The key follows from the stream number: stream 4 gives key 5.
    EXPECT_EQ(camera->key(), 5u);
    EXPECT_EQ(camera->name(), "recorded");
    EXPECT_TRUE(camera->isReviewCamera());
    EXPECT_FALSE(camera->prepareAcquisition(false, false));
    EXPECT_FALSE(camera->readFrameAtTime(Common::Timestamp(29), true));
    // Read without decompression, the frame is the codec's 8 bytes. With decompression it is the
    // full image of 64 x 48 = 3072 bytes.
    EXPECT_EQ(camera->readFrame(3, false)->getBuffer()->getSize(), 8u);
    const auto image = camera->readFrameAtTime(Common::Timestamp(31), true)->getBuffer();
    EXPECT_THAT(std::vector(image->getData(), image->getData() + image->getSize()),
                AllOf(SizeIs(64 * 48), Each(9)));
    EXPECT_EQ(application.messages(), QStringList());

    // Without the codec, a compressed frame can't be shown.
    stream->compression->module = "gone.dll";
    // A new camera is needed because the first one has already loaded its codec.
    const CameraHandle blind = boost::make_shared<Camera>(stream, recording);
    // The result is null rather than the compressed data, which a caller could mistake for an
    // image.
    EXPECT_FALSE(blind->readFrame(3, true));
    EXPECT_EQ(application.messages(),
              QStringList("Failed to load the compression filter of camera recorded. Module "
                          "\"gone.dll\" cannot be located.  Its frames can't be shown."));
}

TEST_F(ReviewCameraTest, ReportsNewConversionsToStoreInTheRecording) {
    const auto conversion = [](const char* name) {
        Common::Conversion::Sequence sequence;
        sequence.push_back({name});
        return sequence;
    };
    const CameraHandle camera = boost::make_shared<Camera>(stream, recording);
    std::vector<std::string> kept;
    // The parameter hides the fixture's stream: it is the description passed along with the
    // signal, from which the new conversion is taken.
    QObject::connect(camera.get(), &Camera::sigRecordedConversionChanged,
                     [&](const auto& stream) { kept.push_back(stream.conversion.front().name.c_str()); });
    application->setPerspective(Application::ReviewPerspective, false);
    camera->setConversion(conversion("first"));
    EXPECT_TRUE(camera->exportConversion() == conversion("first")) << "follows while it is the same";
    // From here on the two conversions differ, so the export conversion no longer follows the
    // other one.
    camera->setExportConversion(conversion("own"));
    camera->setConversion(conversion("second"));
    // Repeats the current value and must not be signalled again. The two entries kept also show
    // that setting the export conversion doesn't emit this signal.
    camera->setConversion(conversion("second"));
    EXPECT_TRUE(camera->exportConversion() == conversion("own"));
    EXPECT_THAT(kept, ElementsAre("first", "second"));
}

} // namespace
