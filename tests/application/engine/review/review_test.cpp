#include "application/engine/cameras/camera_manager.h"
#include "application/engine/review/review.h"
#include "common/data/video_data_type.h"
#include "tests/application/engine/running_application.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QElapsedTimer>

#include <algorithm>
#include <atomic>
#include <chrono>

using namespace Ostrel;
using namespace testing;
using Settings = Application::ReviewSettings;

namespace {

constexpr Common::Timestamp begin{133590447125000000};

Common::Timestamp at(int milliseconds) {
    return begin + milliseconds * (Common::Timestamp::ticksPerSecond / 1000);
}
int millisecondsOf(Common::Timestamp time) {
    return int((time - begin) / (Common::Timestamp::ticksPerSecond / 1000));
}

/// A recording whose streams have frames at the given times in milliseconds.
struct TimedFrames : FileSink {
    explicit TimedFrames(std::vector<std::vector<int>> frameTimes)
        : FileSink({memoryFormat, "", 0, false, false}, Operation::Review), times(std::move(frameTimes)) {}

    const std::vector<std::vector<int>> times;
    /// Number of a frame in the first stream that can't be read.
    std::atomic<std::uint64_t> brokenFrame = ~std::uint64_t(0);

    bool frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* number,
                           Common::Timestamp* found) override {
        const std::vector<int>& frames = times[std::size_t(stream)];
        const auto next = std::ranges::upper_bound(frames, millisecondsOf(time));
        *number = next == frames.begin() ? 0 : std::uint64_t(next - frames.begin()) - 1;
        if (found)
            *found = at(frames[*number]);
        return true;
    }
    bool frameTime(int stream, std::uint64_t number, Common::Timestamp* time) override {
        *time = at(times[std::size_t(stream)].at(number));
        return true;
    }
    Common::FrameHandle readFrame(int stream, std::uint64_t number) override {
        if (stream == 0 && number == brokenFrame)
            return {};
        static const auto type = Common::VideoDataType::create(8, 4, 4, 2, Common::VideoFormat::Monochrome);
        return Common::Frame::create(type, Common::Buffer::create(8),
                                     at(times[std::size_t(stream)].at(number)), number);
    }
};

struct Shown {
    CameraKey camera;
    int milliseconds;
    std::chrono::steady_clock::time_point when;
};

/// All frames that the windows have shown, in that order.
class Screen {
public:
    /// True if the windows reject all frames.
    std::atomic<bool> isDark = false;

    void add(const Shown& frame) {
        const std::lock_guard lock(m_mutex);
        m_frames.push_back(frame);
    }
    std::vector<Shown> frames() const {
        const std::lock_guard lock(m_mutex);
        return m_frames;
    }
    std::vector<int> framesOf(CameraKey camera) const {
        std::vector<int> times;
        for (const Shown& frame : frames())
            if (frame.camera == camera)
                times.push_back(frame.milliseconds);
        return times;
    }

private:
    mutable std::mutex m_mutex;
    std::vector<Shown> m_frames;
};

struct Window : NotifyCameraFrame {
    explicit Window(Screen& itsScreen) : screen(itsScreen) {}
    Screen& screen;
    /// Number of offers that the window rejects before it takes a frame.
    std::atomic<int> rejections = 0;
    std::atomic<int> offers = 0;
    /// How long the window takes to process each frame.
    std::atomic<std::chrono::milliseconds> effort{};

    bool notifyFrame(CameraFrame::Handle frame) override {
        if (screen.isDark)
            return false;
        ++offers;
        std::this_thread::sleep_for(effort.load());
        if (rejections > 0 && rejections-- > 0)
            return false;
        screen.add({frame->cameraKey(), millisecondsOf(frame->frame()->getTimestamp()),
                    std::chrono::steady_clock::now()});
        return true;
    }
};

void change(const std::function<void(Settings&)>& change) {
    Application::Settings settings = theApplication->settings();
    change(settings.Review);
    theApplication->setSettings(settings);
}

std::vector<int> every(int distance, int from, int to) {
    std::vector<int> times;
    for (int time = from; time <= to; time += distance)
        times.push_back(time);
    return times;
}

/// Reviews a recording, with a window for each stream. Camera 1 is stream 0. Like the `ReviewControl`,
/// destroys the `Review` of a camera when it has finished.
class TestReview {
public:
    TestReview(const std::vector<std::vector<int>>& times, int start, int stop, int current)
        : reader(boost::make_shared<TimedFrames>(times)),
          clock(boost::make_shared<ReviewManager>(ReviewManager::Span{at(start), at(stop), at(current)})) {
        CameraManager& cameras = *theApplication->cameraManager();
        cameras.clearReviewCameras();
        for (std::size_t i = 0; i < times.size(); ++i) {
            const auto stream = boost::make_shared<Lumetra::ExportFilter::CameraData>();
            stream->stream = int(i);
            stream->name = QString("Camera %1").arg(i + 1);
            stream->frameCount = times[i].size();
            // The start of the whole recording, as in the native format.
            stream->firstTime = at(start);
            const CameraKey key = cameras.addReviewCamera(stream, reader);
            windows.emplace(key, screen);
            playbacks[key] = boost::make_shared<Review>(clock, cameras.reviewCamera(key), stream);
            QObject::connect(playbacks[key].get(), &Review::sigFinished, [this](CameraKey camera) {
                finished.insert(camera);
                playbacks.erase(camera);
            });
        }
    }

    void watch(CameraKey camera) { playbacks.at(camera)->addFrameListener(&windows.at(camera)); }
    void hide(CameraKey camera) { playbacks.at(camera)->removeFrameListener(&windows.at(camera)); }
    void watchAll() {
        // Block all windows for a moment. Otherwise, the first stream could end before the last one starts.
        screen.isDark = true;
        for (const auto& [key, playback] : playbacks)
            watch(key);
        screen.isDark = false;
    }
    bool waitForEnd() {
        return waitFor([this] { return playbacks.empty(); });
    }
    bool waitForFrames(CameraKey camera, std::size_t count) {
        return waitFor([&] { return screen.framesOf(camera).size() >= count; });
    }

    const boost::shared_ptr<TimedFrames> reader;
    Screen screen;
    std::map<CameraKey, Window> windows;
    const boost::shared_ptr<ReviewManager> clock;
    std::map<CameraKey, boost::shared_ptr<Review>> playbacks;
    std::set<CameraKey> finished;
};

class ReviewTest : public Test {
protected:
    ReviewTest() {
        application->createManagers();
        change([](Settings& settings) { settings.FrameRateLimit = 0; });
    }
    ~ReviewTest() override { application->close(); }

    RunningApplication application;
};

} // namespace

// Showing all frames in order

TEST_F(ReviewTest, ShowsFramesOfAllCamerasInOrderOfTime) {
    TestReview review({every(100, 0, 2000), every(100, 50, 2050)}, 0, 2050, 0);
    int reviewTime = 0;
    QObject::connect(review.clock.get(), &ReviewManager::sigReviewTimeChanged,
                     [&](Common::Timestamp time) { reviewTime = millisecondsOf(time); });
    // A slow window also delays the other camera.
    review.windows.at(2).rejections = 20;
    review.watchAll();
    ASSERT_TRUE(review.waitForEnd());
    std::vector<int> times;
    for (const Shown& frame : review.screen.frames())
        times.push_back(frame.milliseconds);
    ASSERT_EQ(times.size(), 42);
    // The order of the first two frames isn't defined.
    std::sort(times.begin(), times.begin() + 2);
    EXPECT_EQ(times, every(50, 0, 2050));
    EXPECT_EQ(reviewTime, 2050);
}

TEST_F(ReviewTest, DoesNotLetACameraRunAheadOfTheOthers) {
    // The second stream has one frame per second, and the third one has a gap of four seconds.
    const std::vector<int> steady = every(20, 0, 6000), slow = every(1000, 0, 6000);
    std::vector<int> broken = every(20, 10, 1000);
    for (const int time : every(20, 5010, 6000))
        broken.push_back(time);
    for (const unsigned mode : {Settings::DisplayAllFrames, Settings::RealTime}) {
        SCOPED_TRACE(mode);
        change([&](Settings& settings) {
            settings.Mode = mode;
            settings.SpeedFactor = 400;
        });
        TestReview review({steady, slow, broken}, 0, 6000, 0);
        review.watchAll();
        ASSERT_TRUE(review.waitForEnd());
        std::map<CameraKey, int> shown;
        for (const Shown& frame : review.screen.frames()) {
            shown[frame.camera] = frame.milliseconds;
            // A frame may be shown slightly before or after the corresponding frame of the steady stream.
            const int now = shown[1], tolerance = mode == Settings::RealTime ? 200 : 20;
            EXPECT_LE(frame.milliseconds, now + tolerance) << frame.camera;
        }
        EXPECT_EQ(review.screen.framesOf(2).size(), slow.size());
    }
}

TEST_F(ReviewTest, DelaysCamerasThatStartedRecordingLater) {
    for (const unsigned mode : {Settings::DisplayAllFrames, Settings::RealTime}) {
        SCOPED_TRACE(mode);
        change([&](Settings& settings) { settings.Mode = mode; });
        TestReview review({every(20, 0, 1000), every(20, 500, 1000)}, 0, 1000, 0);
        review.watchAll();
        ASSERT_TRUE(review.waitForEnd());
        int now = 0;
        for (const Shown& frame : review.screen.frames()) {
            if (frame.camera == 1)
                now = frame.milliseconds;
            // The second camera shows its first frame from the beginning.
            EXPECT_TRUE(frame.milliseconds == 500 || frame.milliseconds <= now + 200) << frame.milliseconds;
        }
    }
}

TEST_F(ReviewTest, LimitsTheFrameRate) {
    change([](Settings& settings) { settings.FrameRateLimit = 50; });
    TestReview review({every(1, 0, 9)}, 0, 9, 0);
    review.watchAll();
    ASSERT_TRUE(review.waitForEnd());
    const std::vector<Shown> frames = review.screen.frames();
    ASSERT_EQ(frames.size(), 10);
    for (std::size_t i = 1; i < frames.size(); ++i)
        EXPECT_GE(frames[i].when - frames[i - 1].when, std::chrono::milliseconds(19));
}

TEST_F(ReviewTest, PlaysFromTheCurrentTimeToTheEndOfTheRange) {
    struct {
        int start, stop, current, first, last;
    } const cases[] = {
        {0, 500, 0, 0, 500},
        // A frame exactly at the end belongs to the range, but the next one doesn't.
        {100, 300, 200, 200, 300},
        {120, 290, 120, 200, 200},
        // After the end of the stream, its last frame is shown.
        {0, 900, 800, 500, 500},
    };
    for (const unsigned mode : {Settings::DisplayAllFrames, Settings::RealTime}) {
        change([&](Settings& settings) { settings.Mode = mode; });
        for (const auto& [start, stop, current, first, last] : cases) {
            SCOPED_TRACE(Message() << "mode " << mode << ", from " << current << " to " << stop);
            TestReview review({every(100, 0, 500)}, start, stop, current);
            review.watchAll();
            ASSERT_TRUE(review.waitForEnd());
            const std::vector<int> shown = review.screen.framesOf(1);
            ASSERT_FALSE(shown.empty());
            EXPECT_EQ(shown.front(), first);
            EXPECT_EQ(shown.back(), last);
            // No frame is shown twice.
            EXPECT_TRUE(std::ranges::is_sorted(shown, std::less_equal<>())) << PrintToString(shown);
        }
    }
}

TEST_F(ReviewTest, SkipsFramesThatCannotBeRead) {
    TestReview review({every(100, 0, 1000), every(100, 0, 1000)}, 0, 1000, 0);
    review.reader->brokenFrame = 3;
    review.watchAll();
    ASSERT_TRUE(review.waitForEnd());
    std::vector<int> sound = every(100, 0, 1000);
    sound.erase(sound.begin() + 3);
    EXPECT_EQ(review.screen.framesOf(1), sound);
    EXPECT_EQ(review.screen.framesOf(2), every(100, 0, 1000));
    EXPECT_THAT(application.messages(), ElementsAre("Camera 1: Failed to retrieve a frame during review."));
}

TEST_F(ReviewTest, MovesAllCamerasWithTheTimeLine) {
    change([](Settings& settings) { settings.FrameRateLimit = 100; });
    TestReview review({every(100, 0, 100'000), every(100, 0, 100'000)}, 0, 100'000, 0);
    review.watchAll();
    ASSERT_TRUE(review.waitForFrames(1, 3));
    review.clock->onFrameLocatorChanged(at(99'250));
    ASSERT_TRUE(review.waitForEnd());
    for (const CameraKey camera : {1, 2}) {
        const std::vector<int> shown = review.screen.framesOf(camera);
        // The frame that the recording has at this time, and all frames after it.
        const std::vector<int> expected = every(100, 99'200, 100'000);
        ASSERT_GT(shown.size(), expected.size());
        EXPECT_EQ(std::vector(shown.end() - std::ptrdiff_t(expected.size()), shown.end()), expected);
        EXPECT_LT(shown[shown.size() - expected.size() - 1], 99'200);
    }
}

// Repeating in a loop

TEST_F(ReviewTest, RestartsAllVisibleCamerasTogetherInALoop) {
    for (const unsigned mode : {Settings::DisplayAllFrames, Settings::RealTime}) {
        SCOPED_TRACE(mode);
        change([&](Settings& settings) {
            settings.Mode = mode;
            settings.Continuous = true;
        });
        TestReview review({every(20, 0, 200), every(20, 0, 100), every(20, 0, 10'000)}, 0, 10'000, 0);
        review.watchAll();
        // The first two streams have ended, but they wait for the third one until it is hidden.
        ASSERT_TRUE(review.waitForFrames(3, 15));
        EXPECT_EQ(std::ranges::count(review.screen.framesOf(1), 0), 1);
        review.hide(3);
        const auto rounds = [&](CameraKey camera) {
            return std::ranges::count(review.screen.framesOf(camera), 0);
        };
        ASSERT_TRUE(waitFor([&] { return rounds(1) > 3 && rounds(2) > 3; }));
        EXPECT_LE(std::abs(rounds(1) - rounds(2)), 1);
        // Hide a camera that is waiting for the others, and show it again.
        review.hide(2);
        const auto before = rounds(1);
        ASSERT_TRUE(waitFor([&] { return rounds(1) > before + 2; }));
        review.watch(2);
        const auto ofTheOther = rounds(2);
        ASSERT_TRUE(waitFor([&] { return rounds(2) > ofTheOther + 2; }));
        // If the loop is switched off, the review ends.
        change([](Settings& settings) { settings.Continuous = false; });
        review.playbacks.erase(3);
        EXPECT_TRUE(review.waitForEnd());
        EXPECT_THAT(review.finished, ElementsAre(1, 2));
    }
}

// Real time

TEST_F(ReviewTest, SkipsFramesToKeepTheSpeedInRealTimeMode) {
    change([](Settings& settings) {
        settings.Mode = Settings::RealTime;
        settings.SpeedFactor = 400;
    });
    TestReview review({every(1, 0, 2000), every(100, 0, 2000)}, 0, 2000, 0);
    // Processing a frame takes longer than the time until the next one.
    review.windows.at(1).effort = std::chrono::milliseconds(1);
    QElapsedTimer elapsed;
    elapsed.start();
    review.watchAll();
    ASSERT_TRUE(review.waitForEnd());
    EXPECT_GE(elapsed.elapsed(), 470);
    EXPECT_LT(review.screen.framesOf(1).size(), 2000);
    EXPECT_GT(review.screen.framesOf(1).size(), 20);
    EXPECT_EQ(review.screen.framesOf(1).back(), 2000);
}

TEST_F(ReviewTest, ShowsTheLastFrameOfTheRangeInRealTimeMode) {
    change([](Settings& settings) { settings.Mode = Settings::RealTime; });
    // When the end of the range is reached, the window is still processing an earlier frame.
    TestReview review({every(10, 0, 1000)}, 0, 205, 0);
    review.windows.at(1).effort = std::chrono::milliseconds(45);
    review.watchAll();
    ASSERT_TRUE(review.waitForEnd());
    EXPECT_EQ(review.screen.framesOf(1).back(), 200);
}

TEST_F(ReviewTest, PlaysAllFramesIfTheClockWasSetBack) {
    // The clock is set back early or late, and by more or less than the length of the recording.
    for (const auto& [changeAt, by] : {std::pair(300, 1000), {500, 1000}, {300, 200}, {600, 250}}) {
        std::vector<int> times = every(20, 0, changeAt);
        for (const int time : every(20, changeAt - by, 800 - by))
            times.push_back(time);
        const auto [first, last] = std::ranges::minmax(times);
        for (const unsigned mode : {Settings::DisplayAllFrames, Settings::RealTime}) {
            SCOPED_TRACE(Message() << changeAt << ' ' << by << ' ' << mode);
            change([&](Settings& settings) { settings.Mode = mode; });
            TestReview review({times, times}, first, last, first);
            QElapsedTimer elapsed;
            elapsed.start();
            review.watchAll();
            ASSERT_TRUE(review.waitForEnd());
            if (mode == Settings::RealTime) {
                EXPECT_GE(elapsed.elapsed(), 700);
                // If the computer is busy, some frames may be skipped.
                EXPECT_GT(review.screen.framesOf(1).size(), times.size() / 2);
            } else {
                EXPECT_EQ(review.screen.framesOf(1), times);
            }
            EXPECT_EQ(review.screen.framesOf(2).front(), 0);
            EXPECT_EQ(review.screen.framesOf(2).back(), times.back());
        }
    }
}

TEST_F(ReviewTest, ShortensGapsInWhichNoCameraHasFrames) {
    change([](Settings& settings) {
        settings.Mode = Settings::RealTime;
        settings.TimeToDelay = 1;
    });
    // First, only the first stream has a gap while the second one continues. Then both have one.
    std::vector<int> steady = every(100, 0, 1500);
    steady.insert(steady.end(), {600'000, 600'100, 600'200});
    TestReview review({{0, 100, 600'000, 600'100, 600'200}, steady}, 0, 600'200, 0);
    QElapsedTimer elapsed;
    elapsed.start();
    review.watchAll();
    ASSERT_TRUE(review.waitForEnd());
    EXPECT_GE(elapsed.elapsed(), 2000);
    EXPECT_THAT(review.screen.framesOf(1), ElementsAre(0, 100, 600'000, 600'100, 600'200));
    EXPECT_GT(review.screen.framesOf(2).size(), 12);
    EXPECT_EQ(review.screen.framesOf(2).back(), 600'200);
}

// Opening and closing windows

TEST_F(ReviewTest, AllowsWindowsToOpenAndCloseDuringPlayback) {
    change([](Settings& settings) { settings.Continuous = true; });
    TestReview review({every(10, 0, 500), every(10, 5, 500), every(7, 0, 500)}, 0, 500, 0);
    for (int round = 0; round < 300; ++round) {
        const CameraKey camera = CameraKey(round % 3 + 1);
        review.watch(camera);
        if (round % 5 == 0)
            review.clock->onFrameLocatorChanged(at(round));
        if (round % 4 != 0)
            review.hide(camera);
        QCoreApplication::processEvents();
    }
    review.watchAll();
    const std::size_t shown = review.screen.framesOf(1).size();
    EXPECT_TRUE(review.waitForFrames(1, shown + 100));
    // Destroy the streams' reviews while they are playing.
    review.playbacks.clear();
}
