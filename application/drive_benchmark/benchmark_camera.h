#pragma once

#include "common/data/video_format.h"

#include <QString>

#include <optional>

namespace Ostrel {

/// A camera that the benchmarked drive should be fast enough for.
struct BenchmarkCamera {
    QString name;
    int width = 1920;
    int height = 1080;
    int bitDepth = 8;
    bool isPacked = false;
    Common::VideoFormat format = Common::VideoFormat::Monochrome;
    int frameRate = 30;

    bool operator==(const BenchmarkCamera&) const = default;

    /// Returns the data rate in MB/s of 2^20 bytes.
    double dataRate() const;

    // Conversion to and from the text in result files. `fromText` returns nothing if the text doesn't
    // describe a camera.
    QString toText() const;
    static std::optional<BenchmarkCamera> fromText(const QString& text);
};

} // namespace Ostrel
