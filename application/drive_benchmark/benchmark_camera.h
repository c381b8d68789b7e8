#pragma once

#include "common/data/video_format.h"

#include <QString>

#include <optional>

namespace Ostrel {

/// A camera whose recording the drive is to keep up with.
struct BenchmarkCamera {
    QString name;
    int width = 1920;
    int height = 1080;
    int bitDepth = 8;
    bool isPacked = false;
    Common::VideoFormat format = Common::VideoFormat::Monochrome;
    int frameRate = 30;

    bool operator==(const BenchmarkCamera&) const = default;

    /// In MB/s of 2^20 bytes.
    double dataRate() const;

    // As result files hold it. Nothing comes from what is no camera.
    QString toText() const;
    static std::optional<BenchmarkCamera> fromText(const QString& text);
};

} // namespace Ostrel
