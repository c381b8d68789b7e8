/*
 * Simulates a camera and a computer with separate clocks, and checks how exactly `CameraClock`
 * converts the camera's ticks to the computer's time. `World::now` is the true time, from which
 * both clocks are calculated. Each case changes the clocks, delays or pauses of a new `World` and
 * takes frames in between. Each frame updates the largest error and the number of frames that
 * weren't dated later than their predecessor, and the test compares both with the limits of the
 * case.
 */
#include "supplementary/devicedrivers/genicam/camera_clock.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>
#include <utility>

using Common::Timestamp;

namespace {

constexpr double minute = 60, hour = 3600, day = 24 * hour;

/// A camera and a computer whose clocks can be set. All times are in seconds.
struct World {
    static constexpr double begin = 1000;
    // Only this value moves the simulation on. Both clocks follow from it, so nothing waits in
    // real time.
    double now = begin;
    /// The camera's clock: how much too fast it is, and what it showed at the beginning.
    double drift = -50e-6, cameraStart = 100, ticksPerSecond = 1e9;
    /// How far the computer's clock is ahead.
    double hostOffset = 0;
    /// How far the computer's clock is set forward after the next frame has arrived, but before it is
    /// processed.
    double setBeforeTurn = 0;
    /// How long the computer has slept.
    double slept = 0;
    // Both delay the arrival of a frame: `exposure` by a fixed time, `jitter` by a random time
    // between 0 and its value.
    double exposure = 0.001, jitter = 0.002;

    CameraClock clock;
    // The fixed seed gives the same delays in each run, and in each case.
    std::mt19937 random{1};
    Timestamp last;
    /// The error of the latest frame's time, and the largest error since `maxError` was reset.
    double error = 0, maxError = 0;
    int datedBack = 0;

    Timestamp hostTime(double time) const {
        // A `Timestamp` counts units of 100 ns, so a second is 1e7.
        return Timestamp(Timestamp::unixEpoch + std::int64_t((time + hostOffset) * 1e7));
    }
    std::uint64_t cameraTicks(double time) const {
        // Ten seconds after the beginning, the default camera shows 100 + 10 * (1 - 50e-6) =
        // 109.9995 s, which is 109,999,500,000 ticks.
        return std::uint64_t((cameraStart + (time - begin) * (1 + drift)) * ticksPerSecond);
    }
    // The true time 0, or `slept` seconds later, as the computer's clock shows it now. It jumps
    // when this clock is set and when the computer has slept, but stays the same while time just
    // passes.
    Timestamp computersStart() const { return hostTime(slept); }
    // Reads both clocks at the same moment, without the delay that frames have.
    void compare() { clock.compare(cameraTicks(now), hostTime(now), computersStart()); }
    void take() {
        constexpr double transfer = 0.005;
        const double late = std::uniform_real_distribution<>(0, jitter)(random);
        // Both times are calculated before the clock is set: `taken` is the correct result, and
        // `arrival` is what the computer noted when the frame came in.
        const Timestamp taken = hostTime(now), arrival = hostTime(now + exposure + transfer + late);
        // From here on `computersStart()` belongs to the new setting, while `arrival` still
        // belongs to the old one. The exchange makes sure that the clock is set only once.
        hostOffset += std::exchange(setBeforeTurn, 0);
        const Timestamp time = clock.timeOf(cameraTicks(now), arrival, computersStart());
        error = double(time - taken) / 1e7;
        maxError = std::max(maxError, std::abs(error));
        // Equal times count too, because each frame must have a later time than the one before.
        datedBack += time <= last;
        last = time;
    }
    void takeFor(double duration, double pause = 0.1) {
        // Takes a frame at once, and then one after each pause. Afterwards `now` is at or just
        // after the end, so consecutive calls continue without a gap.
        for (const double end = now + duration; now < end; now += pause)
            take();
    }
    /// Corrects the computer's clock gradually, like time services do.
    void correctHost(double correction) {
        // Each step of 0.1 s moves the clock by 50 µs. A correction of 0.4 s thus takes 8000
        // steps, or about 800 s.
        constexpr double maxRate = 500e-6, step = 0.1;
        for (double left = std::abs(correction); left > 0; left -= step * maxRate)
            hostOffset += std::copysign(step * maxRate, correction), takeFor(step);
    }
    /// Makes the camera's clock count faster or slower than the camera says. `CameraClock` notices this after
    /// some seconds, and doesn't forget it.
    void changeTickRate(double newTicksPerSecond) {
        ticksPerSecond = newTicksPerSecond;
        compare();
        takeFor(4);
        // The errors of the first four seconds don't count, as the new rate must be noticed first.
        maxError = 0;
        takeFor(5 * minute);
        // This comparison comes when the new rate is already known, and must not spoil the times
        // of the following minute.
        compare();
        takeFor(minute);
    }
};

struct Case {
    const char* name;
    std::function<void(World&)> happens;
    /// In seconds.
    double maxError = 0.015;
    // The exact number of frames that may not be later than their predecessor, not an upper limit.
    int datedBack = 0;
};

} // namespace

TEST(CameraClock, FollowsDriftPausesAndClockChanges) {
    const Case cases[] = {
        {"frames for two weeks", [](World& world) { world.takeFor(14 * day, 1); }},
        {"a clock that is too fast", [](World& world) { world.drift = 100e-6, world.takeFor(2 * day, 1); }},
        {"late frames", [](World& world) { world.jitter = 0.04, world.takeFor(2 * day, 1); }},
        {"a frame every 30 s", [](World& world) { world.takeFor(14 * day, 30); }},
        {"a frame every 2 minutes", [](World& world) { world.takeFor(14 * day, 2 * minute); }},
        {"the first trigger after 10 hours",
         [](World& world) { world.now += 10 * hour, world.takeFor(hour); }},
        {"a pause of 10 hours",
         [](World& world) { world.takeFor(hour), world.now += 10 * hour, world.takeFor(hour); }},
        {"a pause of 10 hours, and a late frame first",
         [](World& world) {
             world.takeFor(hour), world.now += 10 * hour;
             // This single frame can be up to 80 ms late, and after the pause there are no recent
             // frames to compare it with.
             world.jitter = 0.08, world.take();
             // Only after a minute is it known that the first frame was late.
             world.now += 1, world.jitter = 0.002, world.takeFor(minute);
             // Forgets the error of the late frame, so that the hour after it must meet the normal
             // limit.
             world.maxError = 0, world.takeFor(hour);
         }},
        {"a longer exposure, and the old one again",
         [](World& world) {
             // The frames suddenly arrive 499 ms later, though neither clock has changed. Their
             // times must not move with the arrival.
             world.takeFor(5 * minute), world.exposure = 0.5, world.takeFor(5 * minute);
             world.exposure = 0.001, world.takeFor(5 * minute);
         }},
        {"another exposure every 5 minutes",
         [](World& world) {
             // Alternates between 1 ms and 0.5 s for an hour.
             for (int time = 0; time < 12; ++time)
                 world.exposure = time % 2 ? 0.5 : 0.001, world.takeFor(5 * minute);
         },
         0.03},
        {"the camera's clock is set",
         [](World& world) {
             world.takeFor(5 * minute), world.cameraStart += 1.8e9, world.takeFor(5 * minute);
         }},
        {"the camera's clock is set in the first seconds",
         [](World& world) { world.takeFor(1), world.cameraStart += 1.8e9, world.takeFor(5 * minute); }},
        {"the camera's clock is set to 0",
         [](World& world) {
             world.takeFor(5 * minute), world.cameraStart = world.begin - world.now,
                                        world.takeFor(5 * minute);
         }},
        {"the computer's clock is set back by an hour",
         [](World& world) { world.takeFor(5 * minute), world.hostOffset -= hour, world.takeFor(5 * minute); },
         0.015, 1},
        {"the computer's clock is set forward by an hour",
         [](World& world) {
             world.takeFor(5 * minute), world.hostOffset += hour, world.takeFor(5 * minute);
         }},
        {"the computer's clock is set forward by 20 s",
         [](World& world) { world.takeFor(5 * minute), world.hostOffset += 20, world.takeFor(5 * minute); }},
        {"the computer's clock is set forward by 2 s while a frame waits for its turn",
         [](World& world) { world.takeFor(5 * minute), world.setBeforeTurn = 2, world.takeFor(5 * minute); }},
        {"the computer's clock is set back by half a second",
         [](World& world) {
             // With a frame every 0.1 s, the correct time of the next frame would be 0.4 s before
             // the previous one. The times must still increase, so they are wrong for a moment,
             // and the errors of the first second are dropped.
             world.takeFor(5 * minute), world.hostOffset -= 0.5, world.takeFor(1);
             world.maxError = 0, world.takeFor(5 * minute);
         }},
        {"the computer's clock is set forward by 50 ms",
         [](World& world) {
             world.takeFor(5 * minute), world.hostOffset += 0.05, world.takeFor(5 * minute);
         }},
        {"the computer's clock is set back by 50 ms",
         [](World& world) {
             // Here the next frame is still 50 ms later than the previous one, so the times can be
             // correct at once and no error is dropped.
             world.takeFor(5 * minute), world.hostOffset -= 0.05, world.takeFor(5 * minute);
         }},
        {"the computer's clock is corrected little by little",
         [](World& world) {
             // No single step is noticeable, but together they are far more than the limit of 15
             // ms.
             world.takeFor(5 * minute), world.correctHost(0.4), world.takeFor(5 * minute);
             world.correctHost(-0.4), world.takeFor(5 * minute);
         }},
        {"the camera's clock is set forward by half a second",
         [](World& world) {
             world.takeFor(5 * minute), world.cameraStart += 0.5, world.takeFor(5 * minute);
         }},
        {"the computer sleeps for an hour",
         [](World& world) {
             // Both clocks go on during the sleep, and only `computersStart()` shows that the
             // computer slept.
             world.takeFor(5 * minute), world.now += hour, world.slept = hour, world.takeFor(5 * minute);
         }},
        {"an exposure that gets longer slowly, and shorter at once",
         [](World& world) {
             for (int time = 0; time < 30; ++time) {
                 // The exposure grows by 1 ms every 10 s, which looks like a drift of the clocks,
                 // until it reaches about 50 ms.
                 for (; world.exposure < 0.05; world.exposure += 0.001)
                     world.takeFor(10);
                 world.exposure = 0.001, world.takeFor(5 * minute);
             }
         },
         0.06},
        {"a camera that doesn't tell its time beforehand",
         [](World& world) { world.clock = CameraClock(), world.takeFor(5 * minute); }},
        {"a camera that counts 100 million a second, not a billion",
         [](World& world) { world.changeTickRate(1e8); }},
        {"one that counts 700 million", [](World& world) { world.changeTickRate(7e8); }},
        {"one that counts 10 billion", [](World& world) { world.changeTickRate(1e10); }},
    };
    for (const Case& one : cases) {
        World world;
        // Gives the clock a first comparison before any frame. The case without it replaces the
        // clock by a new one.
        world.compare();
        one.happens(world);
        EXPECT_LT(world.maxError, one.maxError) << one.name;
        EXPECT_EQ(world.datedBack, one.datedBack) << one.name;
    }
}
