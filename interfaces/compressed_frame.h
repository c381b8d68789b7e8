#pragma once

#include "common/data/frame.h"

#include <cstdint>
#include <optional>
#include <span>

/// A frame that the camera itself has compressed. Instead of pixels, the driver delivers a record: a header,
/// the compressed picture and, for H.264 key frames, the parameter sets. The record may be at the beginning
/// of a larger buffer.
struct CompressedFrame {
    enum class Codec : std::uint32_t { H264 = 0, Jpeg = 1 };

    static constexpr std::size_t headerSize = 33;

    Codec codec = Codec::H264;
    /// True if a decoder can begin with this frame. See also `startsGradualRefresh`.
    bool isKeyFrame = false;
    /// Number of the frame, counted from 0 since the camera was armed.
    std::uint64_t counter = 0;
    /// For H.264, the NAL units of the access unit, each preceded by the start code 00 00 00 01. For JPEG,
    /// the file without its end marker.
    std::span<const std::uint8_t> picture;
    /// The H.264 parameter sets in Base64, sometimes with a final NUL. Either both are present or neither is.
    std::span<const std::uint8_t> sequenceParameters, pictureParameters;

    /// Reads the record at the beginning of `bytes`. The result points into `bytes`. Returns nothing if there
    /// is no complete and valid record.
    static std::optional<CompressedFrame> read(std::span<const std::uint8_t> bytes);
    /// Reads the record in the buffer of `frame`. The result points into this buffer, which must outlive it.
    static std::optional<CompressedFrame> read(const Common::Frame& frame);
    /// Returns true if the frame, compressed or not, can be shown without the frames before it.
    static bool isIndependentlyDecodable(const Common::Frame& frame);
    /// Returns true if frames of this codec depend on the frames before them.
    bool usesInterFrameCompression() const { return codec == Codec::H264; }
    /// Returns true if this key frame starts a gradual refresh: the camera renews the picture bit by bit, so
    /// a decoder that begins here gets complete pictures only some frames later.
    bool startsGradualRefresh() const;
    static bool usesInterFrameCompression(const Common::Frame& frame);

    enum class RecoveryPoint { None, Immediate, Gradual };
    /// Looks for a recovery point in `unit`, an H.264 NAL unit without its start code. This is a message for
    /// decoders that they can begin with this picture. The result is `Gradual` if pictures aren't complete
    /// until some frames later. In a record, the unit with the recovery point is the first one of the
    /// picture.
    static RecoveryPoint parseRecoveryPoint(std::span<const std::uint8_t> unit);

    std::uint64_t recordSize() const;
    /// Writes the record to `record`, which must have space for `recordSize` bytes. A record must be smaller
    /// than 4 GiB. `picture` may already be at its final position in `record`.
    void write(std::uint8_t* record) const;
};
