/*
 * Times pairs of operations and prints the median of each side with their ratio. `compare` gives
 * OpenCV and our worker pool the same number of threads, then `measure` alternates short rounds of
 * both sides and collects 150 times for each. `noiseFrame` creates input for such operations. The
 * limit is printed beside the ratio, but exceeding it doesn't stop the run.
 */
#include "benchmarks/comparison.h"
#include "benchmarks/median.h"

#include "common/data/video_data_type.h"
#include "common/video_processor/worker_pool.h"

#include <opencv2/core/utility.hpp>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <random>

namespace {

constexpr int rounds = 15;
constexpr int runsPerRound = 10;

/// Measures one side of a comparison. The sides take turns in short rounds, so that other activity on the
/// computer affects both equally. The first run of a round doesn't count, because the caches still contain
/// the other side's data.
void measureRound(const std::function<void()>& side, std::vector<double>& milliseconds) {
    using Clock = std::chrono::steady_clock;
    side();
    for (int i = 0; i < runsPerRound; ++i) {
        const auto start = Clock::now();
        side();
        milliseconds.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    }
}

void measure(const Comparison& comparison) {
    std::vector<double> ours, theirs;
    for (int round = 0; round < rounds; ++round) {
        measureRound(comparison.ours, ours);
        measureRound(comparison.theirs, theirs);
    }
    const double our = median(ours), their = median(theirs);
    std::printf("%-34s %8.3f  %-26s %8.3f  %6.2f  (at most %.2f)\n", comparison.operation.c_str(), our,
                comparison.yardstick.c_str(), their, our / their, comparison.limit);
    // Shows each row as soon as it is measured, even if the output goes to a buffered pipe.
    std::fflush(stdout);
}

} // namespace

Common::FrameHandle noiseFrame(Common::VideoFormat format, std::uint32_t bitDepth, std::uint32_t stride) {
    const auto type = Common::VideoDataType::create(bitDepth, width, stride, height, format);
    const std::uint64_t size = std::uint64_t{stride} * height;
    const auto buffer = Common::Buffer::create(size);
    // The fixed seed gives the same noise in each run, so that results can be compared.
    std::mt19937 random(1);
    if (bitDepth > 8 && bitDepth <= 16) {
        auto* samples = reinterpret_cast<std::uint16_t*>(buffer->getData());
        // `size` is in bytes and a sample takes two, hence the half. For 12 bits, the mask is
        // 4095.
        std::generate_n(samples, size / 2, [&] { return random() & ((1U << bitDepth) - 1); });
    } else {
        // Fills whole bytes, which also suits RGB24, because its depth of 24 covers three colors
        // of 8 bits.
        std::generate_n(buffer->getData(), size, std::ref(random));
    }
    return Common::Frame::create(type, buffer, {}, 0);
}

void compare(const std::vector<Comparison>& comparisons) {
    for (const int threads : {1, 8}) {
        cv::setNumThreads(threads);
        Common::VideoProcessor::workerPool.setThreads(threads);
        std::printf("%d thread%s, 1920 x 1080, medians in ms\n%-34s %8s  %-26s %8s  %6s\n", threads,
                    threads == 1 ? "" : "s", "operation", "Ostrel", "beside", "OpenCV", "ratio");
        for (const Comparison& comparison : comparisons)
            measure(comparison);
        std::printf("\n");
    }
}
