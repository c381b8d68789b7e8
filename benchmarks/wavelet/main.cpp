// Compares the wavelet codec with FFV1, alternating on the same pictures, and several threads with one.

#include "benchmarks/median.h"
#include "benchmarks/wavelet/clip_pictures.h"
#include "benchmarks/wavelet/ffv1.h"
#include "common/system/raise.h"
#include "common/video_processor/worker_pool.h"
#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <numeric>

namespace {

// The pictures have one byte per sample and no padding, so width * height is also their size in
// bytes.
constexpr int width = 1920, height = 1080;
constexpr std::size_t pictureCount = 10;
constexpr int rounds = 10;

using Picture = std::vector<std::uint8_t>;

// Uses the steady clock, which changes to the system time can't disturb. It measures elapsed time,
// so waiting for other threads counts as well.
template <typename Work>
double milliseconds(const Work& work) {
    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// Needs at least one value, because the minimum of an empty range can't be dereferenced.
double best(const std::vector<double>& values) {
    return *std::min_element(values.begin(), values.end());
}

/// The time that one side needed for each picture, and the size of the result.
struct Measurement {
    std::vector<double> compressing, restoring, sizes;

    // Returns the mean compressed size as a share of the raw size. A mean of 518,400 bytes for
    // pictures of 2,073,600 bytes gives 0.25. Needs at least one measurement.
    double size() const {
        return std::accumulate(sizes.begin(), sizes.end(), 0.0) / sizes.size() / (width * height);
    }
};

// Compares only the first width bytes of each row, so padding up to the stride doesn't matter. A
// difference raises an error and ends the benchmark, because times of a wrong result would mean
// nothing.
void checkLossless(const Picture& picture, const std::uint8_t* restored, std::size_t stride) {
    for (std::size_t y = 0; y < height; ++y)
        if (!std::equal(restored + y * stride, restored + y * stride + width, &picture[y * width]))
            Common::raise("A picture was not restored.");
}

// One configuration of the wavelet codec with its own buffers and results. The worker pool, in
// contrast, is shared by all configurations.
class Wavelets {
public:
    Wavelets(unsigned threads, unsigned quality) : m_threads(threads), m_quality(quality) {}

    void measure(const Picture& picture) {
        // Other configurations and plainWork change the shared pool between calls, so the thread
        // count is set anew each time, before the clock starts.
        Common::VideoProcessor::workerPool.setThreads(m_threads);
        std::size_t size = 0;
        m_result.compressing.push_back(milliseconds([&] {
            size = m_codec.compress(picture.data(), m_stored.data(), m_quality, Wavelet::BayerLayout::None);
        }));
        m_result.restoring.push_back(milliseconds([&] {
            // Restoring reads exactly the bytes that the compression above reported, so the two
            // steps can't be swapped.
            m_codec.restore({m_stored.data(), size}, m_restored.data());
        }));
        m_result.sizes.push_back(double(size));
        // Quality 0 is the lossless setting, so only its output must match the picture exactly.
        // The check runs outside the timed parts.
        if (m_quality == 0)
            checkLossless(picture, m_restored.data(), width);
    }
    const Measurement& result() const { return m_result; }

private:
    const unsigned m_threads, m_quality;
    Wavelet::WaveletCodec m_codec{{Wavelet::WaveletCodecType::Samples8, width, height, 1, 8}};
    // Both buffers are allocated once, so the timed calls don't pay for them.
    Picture m_stored = Picture(width * height), m_restored = Picture(width * height);
    Measurement m_result;
};

// The counterpart of Wavelets::measure for FFV1. The packet belongs to the codec and is
// overwritten by the next compress, so it is restored and its size recorded right away.
void measure(Ffv1& codec, const Picture& picture, Measurement& result) {
    const AVPacket* packet = nullptr;
    const std::uint8_t* restored = nullptr;
    result.compressing.push_back(milliseconds([&] { packet = &codec.compress(picture); }));
    result.restoring.push_back(milliseconds([&] { restored = codec.restore(*packet); }));
    result.sizes.push_back(packet->size);
    checkLossless(picture, restored, width);
}

/// Measures work that needs no memory and takes about as long as a picture. This shows how much the computer
/// currently offers to this number of threads.
double plainWork(unsigned threads) {
    Common::VideoProcessor::workerPool.setThreads(threads);
    // The work is split into 100 parts whatever the number of threads, so the total stays the same
    // for one and eight. The volatile result keeps the compiler from removing the loop.
    return milliseconds([] {
        Common::VideoProcessor::workerPool.run(100, [](unsigned part) {
            volatile unsigned result = part;
            for (int i = 0; i < 30'000; ++i)
                result = result * 5 + 1;
        });
    });
}

void print(const char* name, const Measurement& result) {
    std::printf("%-34s %8.2f %8.2f %8.3f\n", name, median(result.compressing), median(result.restoring),
                result.size());
}

} // namespace

int main() {
    const std::vector<Picture> pictures = clipPictures(width, height, pictureCount);
    Ffv1 yardstick(width, height);
    Measurement ffv1;
    // The arguments are threads and quality: two lossless sides that differ only in threads, and
    // one lossy side on a single thread.
    Wavelets oneThread(1, 0), eightThreads(8, 0), lossy(1, 4);
    std::vector<double> plainOnOne, plainOnEight;
    // All sides take their turn on each picture before the next one follows. A slow phase of the
    // computer thus hits all of them, and the ratios suffer less than if each side ran alone. Each
    // side ends up with rounds * pictureCount = 100 values.
    for (int round = 0; round < rounds; ++round)
        for (const Picture& picture : pictures) {
            plainOnOne.push_back(plainWork(1));
            plainOnEight.push_back(plainWork(8));
            measure(yardstick, picture, ffv1);
            // Pointers let the loop update the three objects themselves, as a braced list of the
            // objects would hold copies.
            for (Wavelets* side : {&oneThread, &eightThreads, &lossy})
                side->measure(picture);
        }

    std::printf("1920 x 1080, 8 bits, medians in ms\n%-34s %8s %8s %8s\n", "", "compress", "restore", "size");
    print("FFV1, lossless, 1 thread", ffv1);
    print("Wavelet, lossless, 1 thread", oneThread.result());
    print("Wavelet, lossless, 8 threads", eightThreads.result());
    print("Wavelet, quality 4, 1 thread", lossy.result());

    // The comparisons with FFV1 use medians, which a few disturbed runs hardly move.
    const auto compressing = [](const Measurement& side) { return median(side.compressing); };
    const auto restoring = [](const Measurement& side) { return median(side.restoring); };
    const Measurement &one = oneThread.result(), &eight = eightThreads.result();
    std::printf("\n%-34s %8s\n", "", "ratio");
    // A ratio below 1 means that the wavelet codec is faster: 4 ms beside 25 ms gives 0.16. The
    // limits are only printed, so exceeding one doesn't change the exit code.
    std::printf("%-34s %8.2f  (at most 0.20)\n", "time to compress beside FFV1",
                compressing(one) / compressing(ffv1));
    std::printf("%-34s %8.2f  (at most 0.50)\n", "time to restore beside FFV1",
                restoring(one) / restoring(ffv1));
    // Both sizes are shares of the same raw size, so their ratio compares the compressed bytes
    // directly.
    std::printf("%-34s %8.2f  (at most 1.15)\n", "size beside FFV1", one.size() / ffv1.size());
    // Eight processors are rarely free at the same time on a shared computer, so only the best runs count.
    std::printf("%-34s %8.2f  (at least 4; plain arithmetic %.2f)\n", "speed of 8 threads beside one",
                best(one.compressing) / best(eight.compressing), best(plainOnOne) / best(plainOnEight));
}
