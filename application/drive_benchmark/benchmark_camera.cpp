/*
 * Computes the data rate of a camera from its picture format and converts its description to and
 * from one line of text separated by commas.
 */
#include "application/drive_benchmark/benchmark_camera.h"

#include <QStringList>

#include <cmath>

namespace Ostrel {

using Common::VideoFormat;

namespace {

double bytesPerPixel(const BenchmarkCamera& camera) {
    // One byte of brightness per pixel, and two color values for each block of four pixels: 1 + 2
    // / 4.
    if (camera.format == VideoFormat::Yuv420SemiPlanar || camera.format == VideoFormat::Yuv420Planar)
        return 1.5;
    if (Common::isYuv422Format(camera.format))
        return 2;
    if (Common::isRgbFamily(camera.format))
        return Common::bytesPerPixel(camera.format, std::uint32_t(camera.bitDepth));
    // Unpacked pixels fill whole bytes: 12 bits take 2 bytes, but 1.5 if packed.
    const double bytes = camera.bitDepth / 8.;
    return camera.isPacked ? bytes : std::ceil(bytes);
}

} // namespace

double BenchmarkCamera::dataRate() const {
    // Multiplies as double, because large sizes overflow an int. 1920 x 1080 at 1 byte and 30
    // frames gives 59.3 MB/s.
    const double frameSize = std::floor(double(width) * height * bytesPerPixel(*this));
    return frameSize * frameRate / (1 << 20);
}

QString BenchmarkCamera::toText() const {
    QStringList parts{name};
    for (const int number : {width, height, bitDepth, int(isPacked), int(format), frameRate})
        parts += QString::number(number);
    return parts.join(',');
}

std::optional<BenchmarkCamera> BenchmarkCamera::fromText(const QString& text) {
    constexpr int numbers = 6;
    const QStringList parts = text.split(',');
    // Counts from the end: "A,B" and six numbers make 8 parts, so the numbers start at 2.
    const int first = parts.size() - numbers;
    if (first < 1)
        return {};
    const auto number = [&](int index) { return parts[first + index].toInt(); };
    const auto format = std::uint32_t(number(4));
    // A negative number has become a huge one and is rejected, too.
    if (format >= Common::videoFormatCount)
        return {};
    // The name itself can contain commas.
    const QString name = parts.mid(0, first).join(',');
    return BenchmarkCamera{name,           number(0),           number(1), number(2),
                           number(3) == 1, VideoFormat(format), number(5)};
}

} // namespace Ostrel
