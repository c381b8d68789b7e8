#pragma once

#include "common/data/frame.h"
#include "common/data/video_data_type.h"

#include <gtest/gtest.h>
#include <hwy/highway.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>
#include <vector>

using Pixels = std::vector<std::uint8_t>;

/// Returns a frame whose pixels end where the buffer's memory ends. So the address sanitizer notices even a
/// single byte that is read or written beyond them.
inline Common::FrameHandle testFrame(Common::VideoFormat format, unsigned depth, unsigned width,
                                     unsigned stride, unsigned height, const Pixels& pixels) {
    const std::uint64_t storage = (pixels.size() + 63) / 64 * 64;
    const Common::BufferHandle buffer = Common::Buffer::create(storage);
    if (storage > pixels.size())
        buffer->setOffset(storage - pixels.size());
    std::copy(pixels.begin(), pixels.end(), buffer->getData());
    return Common::Frame::create(Common::VideoDataType::create(depth, width, stride, height, format), buffer,
                                 Common::Timestamp(1234), 56);
}

inline Pixels words(const std::vector<std::uint16_t>& values) {
    Pixels bytes(2 * values.size());
    std::memcpy(bytes.data(), values.data(), bytes.size());
    return bytes;
}

inline Pixels noise(std::size_t size) {
    static std::mt19937 random(1);
    Pixels bytes(size);
    for (std::uint8_t& byte : bytes)
        byte = static_cast<std::uint8_t>(random());
    return bytes;
}

inline Pixels pixelsOf(const Common::FrameHandle& frame) {
    const std::uint8_t* data = frame->getBuffer()->getData();
    return {data, data + frame->getBuffer()->getSize()};
}

/// Widths close to the lengths of vectors.
inline constexpr unsigned testWidths[] = {1, 2, 3, 7, 16, 31, 33, 64, 67, 129, 200};

/// Runs the test once for each set of vector instructions that this processor has.
template <typename Test>
void onEveryTarget(Test test) {
    hwy::SetSupportedTargetsForTest(0);
    std::int64_t targets = hwy::SupportedTargets() & (HWY_SSSE3 | HWY_SSE4 | HWY_AVX2 | HWY_AVX3 | HWY_NEON);
    for (; targets != 0; targets &= targets - 1) {
        const std::int64_t target = targets & -targets;
        SCOPED_TRACE(hwy::TargetName(target));
        hwy::SetSupportedTargetsForTest(target);
        hwy::GetChosenTarget().Update(target);
        test();
    }
    hwy::SetSupportedTargetsForTest(0);
    hwy::GetChosenTarget().Update(hwy::SupportedTargets());
}
