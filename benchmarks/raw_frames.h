/*
 * Makes uncompressed test video and runs `ffmpeg` on it. `write` has to come first; `ffmpegInput`
 * then gives the arguments that describe its file, and `runFfmpeg` runs the command with the
 * arguments it is given. The file has no header, so `ffmpegFormat` and `bytesPerPixel` must
 * describe the same pixel layout, or `ffmpeg` would cut the frames in the wrong places.
 */
#pragma once

#include "benchmarks/median.h"
#include "common/system/raise.h"

#include <QFile>
#include <QProcess>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

/// A file with frames of 1920 x 1080, for our code and for the `ffmpeg` command. They show a moving picture
/// with the noise of a camera.
struct RawFrames {
    static constexpr unsigned width = 1920, height = 1080;

    QString path;
    const char* ffmpegFormat;
    unsigned bytesPerPixel;

    std::size_t frameSize() const { return std::size_t(width) * height * bytesPerPixel; }

    void write(int count) const {
        QFile file(path);
        if (!file.open(QIODevice::WriteOnly))
            Common::raise(file.errorString().toStdString());
        std::mt19937 random(1);
        std::vector<std::uint8_t> noise(1 << 20), frame(frameSize());
        std::normal_distribution<double> level(0, 3);
        // Negative levels wrap around: -3 is stored as 253, and 128 + 253 = 381 becomes 125 when
        // the sum is cut to a byte.
        std::generate(noise.begin(), noise.end(), [&] { return std::uint8_t(std::lround(level(random))); });
        std::vector<std::uint8_t> wave(4096);
        // The 4096 entries hold eight whole periods of 512, so the index can wrap without a jump.
        // Values stay between 38 and 218, which leaves room for the noise.
        for (std::size_t i = 0; i < wave.size(); ++i)
            wave[i] = std::uint8_t(128 + 90 * std::sin(2 * M_PI * double(i) / 512));
        for (int number = 0; number < count; ++number) {
            // A random start in the noise varies the grain between frames without drawing a new
            // number for each pixel.
            std::size_t i = 0, grain = random();
            for (unsigned y = 0; y < height; ++y)
                for (unsigned x = 0; x < width; ++x)
                    for (unsigned channel = 0; channel < bytesPerPixel; ++channel)
                        frame[i++] =
                            std::uint8_t(wave[(x + y * (channel + 1) / 2 + 4 * unsigned(number)) % 4096] +
                                         noise[grain++ % noise.size()]);
            file.write(reinterpret_cast<const char*>(frame.data()), qint64(frame.size()));
        }
    }

    QStringList ffmpegInput() const {
        return {
            "-f",         "rawvideo", "-pix_fmt", ffmpegFormat, "-s", QString("%1x%2").arg(width).arg(height),
            "-framerate", "30",       "-i",       path};
    }
};

/// Runs the command and returns its messages.
inline QString runFfmpeg(const QStringList& arguments) {
    QProcess process;
    process.start("ffmpeg", QStringList{"-hide_banner", "-nostdin", "-y"} + arguments);
    // -1 switches off Qt's default limit of 30 seconds.
    process.waitForFinished(-1);
    const QString messages = process.readAllStandardError();
    if (process.exitCode() != 0)
        Common::raise(messages.toStdString());
    return messages;
}
