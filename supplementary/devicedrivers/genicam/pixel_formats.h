#pragma once

#include "common/data/pack_type.h"
#include "common/data/video_format.h"

#include <QVector>

#include <cstdint>

/// How a camera delivers its pixels, and what the program calls that.
struct GenicamPixelFormat {
    /// As the pixel format naming convention numbers it.
    std::int64_t code;
    Common::VideoFormat format;
    /// Bits of a sample.
    std::uint32_t bitDepth;
    Common::PackType packing = Common::PackType::None;
};

/// Null: the program can't use these pixels.
const GenicamPixelFormat* findPixelFormat(std::int64_t code);
QVector<std::int64_t> supportedPixelFormats();
