#pragma once

#include "common/data/frame.h"

#include <cstdint>
#include <optional>
#include <span>

/// A frame that a camera compressed itself. In place of pixels the driver hands over a record: a
/// header, the compressed picture and, with key frames of H.264, the parameter sets. The record may
/// stand at the head of a larger buffer.
struct CompressedFrame {
    enum class Codec : std::uint32_t { H264 = 0, Jpeg = 1 };

    static constexpr std::size_t headerSize = 33;

    Codec codec = Codec::H264;
    /// Can be shown without those before it.
    bool isKeyFrame = false;
    /// From 0 on, since the camera was armed.
    std::uint64_t counter = 0;
    /// H.264: the access unit's NAL units, each behind 00 00 00 01. JPEG: the file, without its end.
    std::span<const std::uint8_t> picture;
    /// In Base64, some with a final NUL. Both are there or none.
    std::span<const std::uint8_t> sequenceParameters, pictureParameters;

    /// The parts within `bytes`; empty unless these begin with a whole, sound record.
    static std::optional<CompressedFrame> read(std::span<const std::uint8_t> bytes);
    /// The same within the frame's buffer, which must outlive them.
    static std::optional<CompressedFrame> read(const Common::Frame& frame);
    /// Whether the frame, compressed or not, can be shown without those before it.
    static bool isIndependentlyDecodable(const Common::Frame& frame);
    /// Whether frames of its codec need those before them.
    bool usesInterFrameCompression() const { return codec == Codec::H264; }
    /// Whether pictures that are decoded from this key frame on are whole only some frames later: such a
    /// camera renews them bit by bit.
    bool startsGradualRefresh() const;
    static bool usesInterFrameCompression(const Common::Frame& frame);

    enum class RecoveryPoint { None, Immediate, Gradual };
    /// Whether a unit of information, the picture's first one then, tells decoders to begin here.
    static RecoveryPoint parseRecoveryPoint(std::span<const std::uint8_t> unit);

    std::uint64_t recordSize() const;
    /// Writes `recordSize` bytes, which can be 4 GiB at most. The picture may stand in its place already.
    void write(std::uint8_t* record) const;
};
