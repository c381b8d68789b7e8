// Compares recording with a reference that writes the same data to the same drive, alternating in the same
// run: the native format's module with dd and with a simple writer, and the whole engine with the module or,
// if it compresses, with the codec.
//     benchmark_recording [folder on the drive]

#include "benchmarks/median.h"
#include "benchmarks/recording/bare_writer.h"
#include "benchmarks/recording/clip_frames.h"
#include "benchmarks/recording/engine_recording.h"
#include "benchmarks/recording/module_recording.h"
#include "common/system/file.h"
#include "common/system/raise.h"
#include "common/system/stopwatch.h"

#include <QCoreApplication>
#include <QTemporaryDir>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <thread>
#include <vector>

namespace {

const std::string inMemory = "/dev/shm";

double writeWithDd(const RandomData& data, const std::string& folder, const Video& video) {
    const std::string command = Common::text("dd status=none if=", data.path(), " of='", folder,
                                             "/data' bs=1M count=", video.size() >> 20, " conv=fdatasync ",
                                             folder.starts_with(inMemory) ? "" : "oflag=direct");
    const Common::Stopwatch stopwatch(true);
    if (std::system(command.c_str()) != 0)
        Common::raise("dd failed.");
    return stopwatch.elapsedSeconds();
}

/// Writes to an empty folder, and returns the seconds until everything is on the drive.
struct Writer {
    const char* name;
    double (*write)(const RandomData& data, const std::string& folder, const Video& video);
};
constexpr Writer dd{"dd", writeWithDd};
constexpr Writer bare{"bare", writeBare};
constexpr Writer module{"module", recordThroughModule};
constexpr Writer engine{"engine", recordThroughEngine};
constexpr Writer compressed{"compressed", recordCompressed};
constexpr Writer codec{"codec", compressAlone};

enum Target { Drive, Memory };

struct Run {
    Writer ours;
    Writer yardstick;
    /// Without a drive, the processor is the limit.
    Target target;
    Video video;
    /// Minimum speed, relative to the reference.
    double minRatio;
};

constexpr Run runs[] = {
    {module, bare, Drive, {1920, 1080, 2000}, 0.9},
    {module, dd, Drive, {640, 480, 13'900}, 1.3},
    {module, dd, Drive, {1920, 1080, 2000}, 1.3},
    {module, dd, Drive, {4096, 3072, 340}, 1.3},
    {module, dd, Memory, {1920, 1080, 1000}, 0.5},

    {engine, module, Drive, {1920, 1080, 2000, 1}, 0.9},
    {engine, module, Drive, {1920, 1080, 2000, 4}, 0.9},
    {engine, module, Drive, {1920, 1080, 2000, 8}, 0.9},
    {engine, module, Memory, {1920, 1080, 1000, 1}, 0.9},
    {engine, module, Memory, {1920, 1080, 1000, 4}, 0.9},
    {engine, module, Memory, {1920, 1080, 1000, 8}, 0.9},
    {engine, module, Memory, {64, 64, 400'000, 1}, 0.9},
    {engine, module, Memory, {64, 64, 400'000, 4}, 0.9},
    {engine, module, Memory, {64, 64, 400'000, 8}, 0.9},

    {compressed, codec, Memory, {1920, 1080, 2000, 4}, 0.7},
};

/// Number of pairs. On a drive that others also use, single pairs can differ by a factor of four.
constexpr int pairsOn[] = {11, 5};

/// Returns the speed in GB/s.
double speed(const Writer& writer, const RandomData& data, const std::string& parent, const Video& video) {
    double seconds;
    {
        const QTemporaryDir folder(QString::fromStdString(parent) + "/benchmark_XXXXXX");
        seconds = writer.write(data, folder.path().toStdString(), video);
    }
    // A drive is still busy after deleting a file, which would slow down the next writer.
    if (!parent.starts_with(inMemory)) {
        Common::File::syncDrive(parent);
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
    return double(video.size()) / seconds / 1e9;
}

/// The two sides take turns, so that other activity on the computer affects both equally.
void compare(const Run& run, const RandomData& data, const std::string& drive) {
    const std::string& folder = run.target == Drive ? drive : inMemory;
    std::vector<double> ourSpeeds, theirSpeeds, ratios;
    for (int pair = 0; pair < pairsOn[run.target]; ++pair) {
        ourSpeeds.push_back(speed(run.ours, data, folder, run.video));
        theirSpeeds.push_back(speed(run.yardstick, data, folder, run.video));
        ratios.push_back(ourSpeeds.back() / theirSpeeds.back());
    }
    const std::string name = Common::text(run.target == Drive ? "drive, " : "memory, ", run.video.cameras,
                                          " of ", run.video.width, " x ", run.video.height);
    std::printf("%-26s %s %.2f, %s %.2f, ratio %.2f  (at least %.1f)\n", name.c_str(), run.ours.name,
                median(ourSpeeds), run.yardstick.name, median(theirSpeeds), median(ratios), run.minRatio);
    std::fflush(stdout);
}

void recordSmallFrames(const RandomData& data, const std::string& drive) {
    constexpr Video video{64, 64, 1'000'000};
    std::printf("A million frames of 64 x 64: %.0f a second, none refused  (at least 100000)\n",
                speed(module, data, drive, video) * 1e9 / (64 * 64));
}

} // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;
    qputenv("HOME", home.path().toLocal8Bit());
    const QCoreApplication application(argc, argv);
    const std::string folder =
        argc > 1 ? argv[1] : std::filesystem::canonical("/proc/self/exe").parent_path().string();
    try {
        const RandomData data(std::uint64_t(4) << 30);
        std::printf("Medians, in GB/s\n");
        for (const Run& run : runs)
            compare(run, data, folder);
        recordSmallFrames(data, folder);
    } catch (...) {
        std::fprintf(stderr, "%s\n", Common::currentExceptionText().c_str());
        return 1;
    }
}
