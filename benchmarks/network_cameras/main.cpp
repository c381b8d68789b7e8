// Compares network cameras of 1280 x 720 with 25 pictures per second in the program with the same number of
// GStreamer pipelines. How old are the pictures when they are drawn, how much processor time do they take,
// and is everything in the recording? Then measures steps back through a recording of 1920 x 1080.
//     benchmark_network_cameras
// If there is no screen, the benchmark creates one with xvfb-run.

#include "benchmarks/median.h"
#include "benchmarks/network_cameras/pipelines.h"
#include "benchmarks/network_cameras/program_cameras.h"
#include "benchmarks/program.h"
#include "tests/network_camera.h"

#include <QProcess>

#include <cstring>

namespace {

constexpr int seconds = 10, rounds = 3;

/// Runs a measurement in a separate process, which prints its results.
std::vector<double> measure(const char* what, const QByteArray& url, int cameras = 1) {
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start(QCoreApplication::applicationFilePath(), {what, url, QString::number(cameras)});
    process.waitForFinished(300'000);
    std::vector<double> figures;
    // Modules may print something, too.
    for (const QByteArray& figure : process.readAllStandardOutput().trimmed().split('\n').last().split(' '))
        figures.push_back(figure.toDouble());
    figures.resize(5);
    return figures;
}

void compare(int cameras) {
    const QStringList size{"--size", "1280x720", "--rate", "25", "--gop", "50", "--moving"};
    const TestNetworkCamera clock(QStringList{"--pattern", "clock"} + size);
    const TestNetworkCamera numbers(QStringList{"--pattern", "0"} + size);
    std::vector<double> latency, shown, recorded;
    std::printf("%d cameras\n", cameras);
    std::fflush(stdout);
    for (int round = 0; round < rounds; ++round) {
        const auto theirs = measure("pipelines", clock.url(), cameras);
        const auto watched = measure("watch", clock.url(), cameras);
        const auto stored = measure("record", numbers.url(), cameras);
        const auto share = [&](double pictures) { return pictures / (25. * seconds * cameras); };
        std::printf(
            "  pipelines %5.1f ms, %3.0f %% of a core, %.2f of the pictures; live %5.1f ms, %3.0f %%, "
            "%.2f; recorded %3.0f %%, %.0f of %.0f pictures lost  (none)\n",
            theirs[0], theirs[1] * 100, share(theirs[2]), watched[0], watched[1] * 100, share(watched[2]),
            stored[0] * 100, stored[2], stored[1]);
        std::fflush(stdout);
        // Compare the time per picture, because the pipelines lose some pictures if packets are late.
        const double theirTime = theirs[1] / share(theirs[2]);
        latency.push_back(watched[0] / theirs[0]);
        shown.push_back(watched[1] / share(watched[2]) / theirTime);
        recorded.push_back(stored[0] / theirTime);
    }
    std::printf("  live, drawn in the window: latency         %5.2f  (at most 1.5)\n", median(latency));
    std::printf("  live, drawn in the window: processor time  %5.2f  (at most 1.2)\n", median(shown));
    std::printf("  recorded, window minimised: processor time %5.2f  (at most 0.3)\n", median(recorded));
    std::fflush(stdout);
}

void compareSteps() {
    const TestNetworkCamera camera({"--pattern", "0", "--moving", "--size", "1920x1080", "--rate", "25",
                                    "--gop", "250", "--encoder", "bitrate=8000"});
    const auto steps = measure("steps", camera.url());
    std::printf("steps back, 1920 x 1080, a key frame every 250\n");
    std::printf("  decoding of 250 frames                     %5.0f ms\n", steps[0]);
    std::printf("  a step, of that: half of them              %5.2f  (at most 0.1)\n", steps[2] / steps[0]);
    std::printf("  the slowest step beside the slowest of 20  %5.2f  (at most 1.3)\n", steps[3] / steps[1]);
    std::printf("  a click waits meanwhile                    %5.0f ms at most  (at most 100)\n", steps[4]);
}

} // namespace

int main(int argc, char** argv) {
    if (argc < 4) {
        provideScreen(argv);
        QCoreApplication application(argc, argv);
        compare(1);
        compare(16);
        compareSteps();
        return 0;
    }
    const char* const url = argv[2];
    const int cameras = std::atoi(argv[3]);
    if (!std::strcmp(argv[1], "pipelines")) {
        const Result result = runPipelines(url, cameras, seconds);
        std::printf("%f %f %d\n", result.latency, result.processorTime, result.pictures);
        return 0;
    }
    return measureProgram(1, argv, [&](const QString&) {
        if (!std::strcmp(argv[1], "watch")) {
            const Result result = watchCameras(url, cameras, seconds);
            std::printf("%f %f %d\n", result.latency, result.processorTime, result.pictures);
        } else if (!std::strcmp(argv[1], "record")) {
            const Recorded result = recordCameras(url, cameras, seconds);
            std::printf("%f %d %d\n", result.processorTime, result.pictures, result.lost);
        } else {
            const StepsBack result = stepBack(url, 24);
            std::printf("%f %f %f %f %f\n", result.decoding, result.maxDecoding, result.median,
                        result.maximum, result.maxWait);
        }
    });
}
