// Recording beside dd, which writes the same data to the same drive, in the same run.
//     benchmark_recording [folder on the drive]

#include "benchmarks/recording/module_recording.h"
#include "common/system/raise.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <vector>

namespace {

constexpr std::uint64_t gibibyte = 1 << 30;
constexpr int pairs = 5;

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

/// The two sides take turns, so that what else the machine does meets both alike.
void compare(const RandomData& data, const std::string& folder, std::uint32_t width, std::uint32_t height,
             std::uint64_t size, const char* ddOptions, double atLeast) {
    const std::string path = folder + "/benchmark_recording.tmp";
    const std::uint64_t frames = size / (std::uint64_t(width) * height);
    std::vector<double> ours, theirs, ratios;
    for (int pair = 0; pair < pairs; ++pair) {
        ours.push_back(double(size) / recordThroughModule(data, path, width, height, frames) / 1e9);
        std::filesystem::remove(path);
        theirs.push_back(double(size) / secondsOfDd(data, path, size, ddOptions) / 1e9);
        std::filesystem::remove(path);
        ratios.push_back(ours.back() / theirs.back());
    }
    std::printf("%-10s %5u x %-5u %7.2f %7.2f %7.2f  (at least %.1f)\n",
                folder == "/dev/shm" ? "memory" : "drive", width, height, median(ours), median(theirs),
                median(ratios), atLeast);
    std::fflush(stdout);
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
    const std::string folder =
        argc > 1 ? argv[1] : std::filesystem::canonical("/proc/self/exe").parent_path().string();
    try {
        const RandomData data(4 * gibibyte);
        std::printf("Medians of %d pairs, in GB/s\n%-10s %13s %7s %7s %7s\n", pairs, "to", "frames", "Ostrel",
                    "dd", "ratio");
        compare(data, folder, 640, 480, 4 * gibibyte, "oflag=direct", 1.3);
        compare(data, folder, 1920, 1080, 4 * gibibyte, "oflag=direct", 1.3);
        compare(data, folder, 4096, 3072, 4 * gibibyte, "oflag=direct", 1.3);
        // Without a drive the processor is the limit.
        compare(data, "/dev/shm", 1920, 1080, 2 * gibibyte, "", 0.5);
        recordSmallFrames(data, folder);
    } catch (...) {
        std::fprintf(stderr, "%s\n", Common::currentExceptionText().c_str());
        return 1;
    }
}
