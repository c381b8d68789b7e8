#pragma once

#include "common/bastra/list.h"
#include "common/bastra/string.h"

#include <cstdint>

namespace Common {

/// How a camera packs its pixels; the numbers are stored.
enum class PackType : std::uint32_t {
    None = 0,
    BitwiseLsb = 1,
    Rgb24ToRgb32 = 2,
    TwoPixelsPerDword = 3,
    BitwiseMsb = 4,
    Pixel10To12 = 5,
};

Bastra::List<Bastra::String> packTypeNames(PackType type);
Bastra::String packTypeToString(PackType type);
PackType packTypeFromString(const char* name);

} // namespace Common
