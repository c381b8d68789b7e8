#pragma once

#include "common/data/pack_type.h"
#include "common/data/video_format.h"

#include <QVector>

#include <cstdint>

/// A pixel format of GenICam cameras, and the corresponding format of the program.
struct GenicamPixelFormat {
    /// The number from the GenICam Pixel Format Naming Convention (PFNC).
    std::int64_t code;
    Common::VideoFormat format;
    /// Bits per sample.
    std::uint32_t bitDepth;
    Common::PackType packing = Common::PackType::None;
};

/// Returns null if the program doesn't support this format.
const GenicamPixelFormat* findPixelFormat(std::int64_t code);
QVector<std::int64_t> supportedPixelFormats();
