// Compares exports by the built module with those by the `ffmpeg` command, using the same codec options and
// alternating in the same run. Both read the same frames from memory, 1920 x 1080 with the noise of a camera,
// and write to memory. Then compares both videos with their source, and measures the memory for an export
// that is ten times as long.
//     benchmark_mp4_export [pairs]

#include "application/engine/hosting/module_library.h"
#include "benchmarks/raw_frames.h"
#include "common/data/video_data_type.h"
#include "interfaces/export_filter.h"

#include <QRegularExpression>
#include <QTemporaryDir>

#include <chrono>
#include <cstdio>
#include <cstdlib>

namespace {

constexpr int usualPairs = 5, frameCount = 100;

// One way of compressing, described for both sides: the module gets the name as the value of its
// setting, and the command gets the options.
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

/// Returns the frames per second.
double exportWithModule(const RawFrames& frames, const Codec& codec, const QString& videoPath,
                        int repetitions = 1) {
    using Clock = std::chrono::steady_clock;
    // Declared before the filter and therefore destroyed after it, because the filter's code comes
    // from this library.
    Ostrel::ModuleLibrary library;
    if (!library.load(MODULE))
        Common::raise(library.errorString().toStdString());
    const auto filter = library.resolve<Lumetra::OpenExportFilter>("qvOpenExportFilter")(nullptr, {});
    filter->setSetting("Compression Codec", codec.name);
    // The size of a line is in bytes and that of a pixel in bits: with a width of 1920, colour has
    // 24 bits and 5760 bytes, and gray has 8 bits and 1920 bytes.
    const auto type = Common::VideoDataType::create(
        8 * frames.bytesPerPixel, frames.width, frames.width * frames.bytesPerPixel, frames.height,
        frames.bytesPerPixel == 3 ? Common::VideoFormat::Rgb24 : Common::VideoFormat::Monochrome);

    // Loading the module and choosing the codec aren't timed, but creating and closing the video
    // are.
    const auto start = Clock::now();
    filter->createInstances(videoPath, {type}, {{}}, {"Camera"}, {{}});
    filter->openInstance(videoPath, false, type, 0);
    // Opens the file again each time, which returns to the first frame. Ten repetitions thus
    // export 1000 frames from a source of 100.
    for (int repetition = 0; repetition < repetitions; ++repetition) {
        QFile file(frames.path);
        file.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
        for (int number = 0; number < frameCount; ++number) {
            // Each frame gets its own buffer, because it is passed on as a handle, and reusing the
            // memory would overwrite a frame that is still held.
            const Common::BufferHandle buffer = Common::Buffer::create(frames.frameSize());
            file.read(reinterpret_cast<char*>(buffer->getData()), qint64(buffer->getSize()));
            filter->writeFrame({}, Common::Frame::create(type, buffer, {}, number), 0);
        }
    }
    // Closing comes before the last look at the clock, so the work of finishing the video counts
    // too.
    filter->closeInstance(0);
    return repetitions * frameCount / std::chrono::duration<double>(Clock::now() - start).count();
}

// Returns the frames per second for the whole call of the command, which reads the same file as
// the module.
double exportWithFfmpeg(const RawFrames& frames, const Codec& codec, const QString& videoPath) {
    const auto start = std::chrono::steady_clock::now();
    runFfmpeg(frames.ffmpegInput() + codec.ffmpegOptions + QStringList{"-pix_fmt", "yuv420p", videoPath});
    return frameCount / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// Returns the signal-to-noise ratio in dB.
double quality(const RawFrames& frames, const QString& videoPath) {
    // Input 0 is the source and input 1 the video. The video is first converted to the pixel
    // format of the source, because `psnr` compares pictures of the same format.
    const QString filter = QString("[1:v]format=%1[film];[0:v][film]psnr").arg(frames.ffmpegFormat);
    const QString messages =
        runFfmpeg(frames.ffmpegInput() + QStringList{"-i", videoPath, "-lavfi", filter, "-f", "null", "-"});
    // The filter reports its result in the messages, for example "average:41.5", which gives 41.5.
    // Without a number there, the result is 0.
    return QRegularExpression("average:([0-9.]+)").match(messages).captured(1).toDouble();
}

/// Returns the maximum memory that this process has used since the last call, in MB.
double peakMemory() {
    QFile status("/proc/self/status"), reset("/proc/self/clear_refs");
    status.open(QIODevice::ReadOnly);
    // `VmHWM` is the largest resident memory so far, in kB. It must be read before the reset
    // below.
    const QString peak = QRegularExpression("VmHWM:\\s+(\\d+)").match(status.readAll()).captured(1);
    reset.open(QIODevice::WriteOnly);
    // Writing 5 sets the peak back to the memory in use now. The text leaves the buffer of `reset`
    // at the latest when the file is closed on return.
    reset.write("5");
    return peak.toDouble() / 1024;
}

// Prints one line of the table. Every pair overwrites both videos, so the speeds are medians over
// all pairs, while quality and size describe the videos of the last pair.
void measure(const QString& folder, const RawFrames& frames, const Codec& codec, int pairs) {
    const QString ours = folder + "/ours.mp4", theirs = folder + "/theirs.mp4";
    std::vector<double> ourRates, theirRates, ratios;
    for (int pair = 0; pair < pairs; ++pair) {
        ourRates.push_back(exportWithModule(frames, codec, ours));
        theirRates.push_back(exportWithFfmpeg(frames, codec, theirs));
        ratios.push_back(ourRates.back() / theirRates.back());
    }
    std::printf("%-20s %-8s %8.1f %8.1f %6.2f   %6.2f %6.2f %9.2f\n", codec.name, frames.ffmpegFormat,
                median(ourRates), median(theirRates), median(ratios), quality(frames, ours),
                quality(frames, theirs), double(QFile(ours).size()) / double(QFile(theirs).size()));
    // Shows each line at once, even if the output goes to a pipe or file.
    std::fflush(stdout);
}

} // namespace

int main(int argc, char** argv) {
    // Must be at least 1: the medians need a value, and the comparison of quality needs videos.
    const int pairs = argc > 1 ? std::atoi(argv[1]) : usualPairs;
    const QTemporaryDir folder("/dev/shm/mp4_export-XXXXXX");
    std::printf("Frames a second, medians of %d pairs: ours, ffmpeg's, ratio (at least 1.20);\n"
                "quality in dB: ours (at least as good), ffmpeg's; ratio of the sizes (at most 1.08)\n",
                pairs);
    const QString path = folder.filePath("frames"), videoPath = folder.filePath("film.mp4");
    const RawFrames colour{path, "rgb24", 3}, gray{path, "gray", 1};
    // Both formats use the same path, so writing one replaces the other. Gray must come last,
    // because the measurement of memory below reads its frames again.
    for (const RawFrames& frames : {colour, gray}) {
        frames.write(frameCount);
        for (const Codec& codec : codecs)
            measure(folder.path(), frames, codec, pairs);
    }
    for (const Codec& codec : codecs) {
        // The result is dropped. This call only resets the peak, so that earlier exports don't
        // count.
        peakMemory();
        exportWithModule(gray, codec, videoPath);
        const double once = peakMemory();
        exportWithModule(gray, codec, videoPath, 10);
        // The previous call has reset the peak again, so this one belongs to the long export. If
        // memory grew with the length, the ratio would show it: 210 MB after 200 MB gives 1.05.
        const double tenTimes = peakMemory();
        std::printf("%s: %.0f MB for %d frames, %.0f for ten times as many: %.2f (at most 1.10)\n",
                    codec.name, once, frameCount, tenTimes, tenTimes / once);
    }
}
