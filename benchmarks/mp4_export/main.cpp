// Exports by the built module and, by turns in the same run, by the `ffmpeg` command with the same
// codec options: the same frames, 1920 x 1080 with a camera's noise, from and to memory. Then both
// films beside their source, and the memory of an export ten times as long.
//     benchmark_mp4_export [pairs]

#include "application/engine/hosting/module_library.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "interfaces/export_filter.h"

#include <QFile>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>

namespace {

constexpr int usualPairs = 5, frameCount = 100;
constexpr unsigned width = 1920, height = 1080;

struct Source {
    const char* name;
    const char* ffmpegName;
    Common::VideoFormat format;
    unsigned bytesPerPixel;
};
constexpr Source sources[] = {{"24 bits", "rgb24", Common::VideoFormat::Rgb24, 3},
                              {"8 bits", "gray", Common::VideoFormat::Monochrome, 1}};

struct Codec {
    const char* name;
    QStringList ffmpegOptions; ///< for the module's default settings
};
const Codec codecs[] = {
    {"H.264 (using x264)",
     {"-c:v", "libx264", "-preset", "veryfast", "-profile:v", "high", "-crf", "15", "-g", "250",
      "-keyint_min", "25"}},
    {"MPEG-4",
     {"-c:v", "mpeg4", "-b:v", "102400k", "-bt", "102400k", "-maxrate", "204800k", "-bufsize", "204800k"}},
};

/// A picture that moves, with noise of a few levels.
void makeFrames(const QString& path, const Source& source) {
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly))
        Common::raise(file.errorString().toStdString());
    std::mt19937 random(1);
    std::vector<std::uint8_t> noise(1 << 20), frame(std::size_t(width) * height * source.bytesPerPixel);
    std::normal_distribution<double> level(0, 3);
    std::generate(noise.begin(), noise.end(), [&] { return std::uint8_t(std::lround(level(random))); });
    std::vector<std::uint8_t> wave(4096);
    for (std::size_t i = 0; i < wave.size(); ++i)
        wave[i] = std::uint8_t(128 + 90 * std::sin(2 * M_PI * double(i) / 512));
    for (int number = 0; number < frameCount; ++number) {
        std::size_t i = 0, grain = random();
        for (unsigned y = 0; y < height; ++y)
            for (unsigned x = 0; x < width; ++x)
                for (unsigned channel = 0; channel < source.bytesPerPixel; ++channel)
                    frame[i++] =
                        std::uint8_t(wave[(x + y * (channel + 1) / 2 + 4 * unsigned(number)) % 4096] +
                                     noise[grain++ % noise.size()]);
        file.write(reinterpret_cast<const char*>(frame.data()), qint64(frame.size()));
    }
}

/// Frames a second.
double exportWithModule(const QString& frames, const Source& source, const Codec& codec, const QString& film,
                        int repetitions = 1) {
    using Clock = std::chrono::steady_clock;
    Ostrel::ModuleLibrary library;
    if (!library.load(MODULE))
        Common::raise(library.errorString().toStdString());
    const auto filter = library.resolve<Lumetra::OpenExportFilter>("qvOpenExportFilter")(nullptr, {});
    filter->setSetting("Compression Codec", codec.name);
    const unsigned stride = width * source.bytesPerPixel;
    const auto type =
        Common::VideoDataType::create(8 * source.bytesPerPixel, width, stride, height, source.format);

    const auto start = Clock::now();
    filter->createInstances(film, {type}, {{}}, {"Camera"}, {{}});
    filter->openInstance(film, false, type, 0);
    for (int repetition = 0; repetition < repetitions; ++repetition) {
        QFile file(frames);
        file.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
        for (int number = 0; number < frameCount; ++number) {
            const Common::BufferHandle buffer = Common::Buffer::create(std::uint64_t(stride) * height);
            file.read(reinterpret_cast<char*>(buffer->getData()), qint64(buffer->getSize()));
            filter->writeFrame({}, Common::Frame::create(type, buffer, {}, number), 0);
        }
    }
    filter->closeInstance(0);
    return repetitions * frameCount / std::chrono::duration<double>(Clock::now() - start).count();
}

QString runFfmpeg(const QStringList& arguments) {
    QProcess process;
    process.start("ffmpeg", QStringList{"-hide_banner", "-nostdin", "-y"} + arguments);
    process.waitForFinished(-1);
    const QString messages = process.readAllStandardError();
    if (process.exitCode() != 0)
        Common::raise(messages.toStdString());
    return messages;
}

QStringList inputOptions(const QString& frames, const Source& source) {
    return {"-f",         "rawvideo",
            "-pix_fmt",   source.ffmpegName,
            "-s",         QString("%1x%2").arg(width).arg(height),
            "-framerate", "30",
            "-i",         frames};
}

double exportWithFfmpeg(const QString& frames, const Source& source, const Codec& codec,
                        const QString& film) {
    const auto start = std::chrono::steady_clock::now();
    runFfmpeg(inputOptions(frames, source) + codec.ffmpegOptions + QStringList{"-pix_fmt", "yuv420p", film});
    return frameCount / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// The signal to noise ratio in dB.
double quality(const QString& frames, const Source& source, const QString& film) {
    const QString filter = QString("[1:v]format=%1[film];[0:v][film]psnr").arg(source.ffmpegName);
    const QString messages = runFfmpeg(inputOptions(frames, source) +
                                       QStringList{"-i", film, "-lavfi", filter, "-f", "null", "-"});
    return QRegularExpression("average:([0-9.]+)").match(messages).captured(1).toDouble();
}

/// The most that this process has needed since the last call, in MB.
double peakMemory() {
    QFile status("/proc/self/status"), reset("/proc/self/clear_refs");
    status.open(QIODevice::ReadOnly);
    const QString peak = QRegularExpression("VmHWM:\\s+(\\d+)").match(status.readAll()).captured(1);
    reset.open(QIODevice::WriteOnly);
    reset.write("5");
    return peak.toDouble() / 1024;
}

double median(std::vector<double> values) {
    std::sort(values.begin(), values.end());
    return values[values.size() / 2];
}

void measure(const QString& folder, const Source& source, const Codec& codec, int pairs) {
    const QString frames = folder + "/frames", ours = folder + "/ours.mp4", theirs = folder + "/theirs.mp4";
    std::vector<double> ourRates, theirRates, ratios;
    for (int pair = 0; pair < pairs; ++pair) {
        ourRates.push_back(exportWithModule(frames, source, codec, ours));
        theirRates.push_back(exportWithFfmpeg(frames, source, codec, theirs));
        ratios.push_back(ourRates.back() / theirRates.back());
    }
    std::printf("%-20s %-8s %8.1f %8.1f %6.2f   %6.2f %6.2f %9.2f\n", codec.name, source.name,
                median(ourRates), median(theirRates), median(ratios), quality(frames, source, ours),
                quality(frames, source, theirs), double(QFile(ours).size()) / double(QFile(theirs).size()));
    std::fflush(stdout);
}

} // namespace

int main(int argc, char** argv) {
    const int pairs = argc > 1 ? std::atoi(argv[1]) : usualPairs;
    const QTemporaryDir folder("/dev/shm/mp4_export-XXXXXX");
    std::printf("Frames a second, medians of %d pairs: ours, ffmpeg's, ratio (at least 1.20);\n"
                "quality in dB: ours (at least as good), ffmpeg's; ratio of the sizes (at most 1.08)\n",
                pairs);
    for (const Source& source : sources) {
        makeFrames(folder.filePath("frames"), source);
        for (const Codec& codec : codecs)
            measure(folder.path(), source, codec, pairs);
    }
    for (const Codec& codec : codecs) {
        const QString frames = folder.filePath("frames"), film = folder.filePath("film.mp4");
        peakMemory();
        exportWithModule(frames, sources[1], codec, film);
        const double once = peakMemory();
        exportWithModule(frames, sources[1], codec, film, 10);
        const double tenTimes = peakMemory();
        std::printf("%s: %.0f MB for %d frames, %.0f for ten times as many: %.2f (at most 1.10)\n",
                    codec.name, once, frameCount, tenTimes, tenTimes / once);
    }
}
