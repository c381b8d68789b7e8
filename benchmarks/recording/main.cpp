// Recording beside dd, which writes the same data to the same drive, in the same run: first
// through the native format's module alone, then the whole engine beside that.
//     benchmark_recording [folder on the drive]

#include "benchmarks/recording/engine_recording.h"
#include "benchmarks/recording/module_recording.h"
#include "common/system/raise.h"

#include <QCoreApplication>
#include <QTemporaryDir>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <vector>

namespace {

constexpr std::uint64_t gibibyte = 1 << 30;
constexpr int pairs = 5;
const std::string inMemory = "/dev/shm";

double secondsOfDd(const RandomData& data, const std::string& path, std::uint64_t size, const char* options) {
    const std::string command = Common::text("dd status=none if=", data.path(), " of='", path,
                                             "' bs=1M count=", size >> 20, " conv=fdatasync ", options);
    const auto start = std::chrono::steady_clock::now();
    if (std::system(command.c_str()) != 0)
        Common::raise("dd failed.");
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

/// The two sides take turns, so that what else the machine does meets both alike. Each answers how
/// long it took to write so many bytes.
template <typename Ours, typename Theirs>
void compare(const std::string& name, std::uint64_t size, double atLeast, Ours ours, Theirs theirs) {
    std::vector<double> ourSpeeds, theirSpeeds, ratios;
    for (int pair = 0; pair < pairs; ++pair) {
        ourSpeeds.push_back(double(size) / ours() / 1e9);
        theirSpeeds.push_back(double(size) / theirs() / 1e9);
        ratios.push_back(ourSpeeds.back() / theirSpeeds.back());
    }
    std::printf("%-26s %7.2f %7.2f %7.2f  (at least %.1f)\n", name.c_str(), median(ourSpeeds),
                median(theirSpeeds), median(ratios), atLeast);
    std::fflush(stdout);
}

std::string nameOf(const std::string& folder) {
    return folder == inMemory ? "memory" : "drive";
}

void compareModule(const RandomData& data, const std::string& folder, std::uint32_t width,
                   std::uint32_t height, std::uint64_t size, const char* ddOptions, double atLeast) {
    const std::string path = folder + "/benchmark_recording.tmp";
    const auto removed = [&](double seconds) {
        std::filesystem::remove(path);
        return seconds;
    };
    compare(
        Common::text(nameOf(folder), ", ", width, " x ", height), size, atLeast,
        [&] {
            return removed(
                recordThroughModule(data, path, width, height, size / (std::uint64_t(width) * height)));
        },
        [&] { return removed(secondsOfDd(data, path, size, ddOptions)); });
}

/// Against the module alone.
void compareEngine(const RandomData& data, const std::string& folder, std::uint32_t width,
                   std::uint32_t height, std::uint64_t frames) {
    const std::string path = folder + "/benchmark_recording.tmp";
    EngineRecording engine(folder);
    for (const int cameras : {1, 4, 8})
        compare(
            Common::text(nameOf(folder), ", ", cameras, " of ", width, " x ", height),
            frames * width * height, 0.9,
            [&] { return engine.record(data, width, height, frames / cameras, cameras); },
            [&] {
                const double seconds = recordThroughModule(data, path, width, height, frames);
                std::filesystem::remove(path);
                return seconds;
            });
}

void recordSmallFrames(const RandomData& data, const std::string& folder) {
    constexpr std::uint64_t frames = 1'000'000;
    const std::string path = folder + "/benchmark_recording.tmp";
    const double seconds = recordThroughModule(data, path, 64, 64, frames);
    std::filesystem::remove(path);
    std::printf("\nA million frames of 64 x 64: %.0f a second, none refused  (at least 100000)\n",
                double(frames) / seconds);
}

} // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;
    qputenv("HOME", home.path().toLocal8Bit());
    const QCoreApplication application(argc, argv);
    const std::string folder =
        argc > 1 ? argv[1] : std::filesystem::canonical("/proc/self/exe").parent_path().string();
    try {
        const RandomData data(4 * gibibyte);
        std::printf("Medians of %d pairs, in GB/s\n%-26s %7s %7s %7s\n", pairs, "", "module", "dd", "ratio");
        compareModule(data, folder, 640, 480, 4 * gibibyte, "oflag=direct", 1.3);
        compareModule(data, folder, 1920, 1080, 4 * gibibyte, "oflag=direct", 1.3);
        compareModule(data, folder, 4096, 3072, 4 * gibibyte, "oflag=direct", 1.3);
        // Without a drive the processor is the limit.
        compareModule(data, inMemory, 1920, 1080, 2 * gibibyte, "", 0.5);

        std::printf("\n%-26s %7s %7s %7s\n", "", "engine", "module", "ratio");
        compareEngine(data, folder, 1920, 1080, 2000);
        compareEngine(data, inMemory, 1920, 1080, 1000);
        compareEngine(data, inMemory, 64, 64, 400'000);
        recordSmallFrames(data, folder);
    } catch (...) {
        std::fprintf(stderr, "%s\n", Common::currentExceptionText().c_str());
        return 1;
    }
}
