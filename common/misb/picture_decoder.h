#pragma once

#include "common/data/buffer.h"
#include "common/data/byte_array.h"
#include "common/ffmpeg/pixel_converter.h"
#include "common/misb/decomp_engine.h"

#include <atomic>
#include <optional>

/// The content of a PES packet, and the information in its header.
struct H264MISBPacket {
    enum ColourCode : int { Monochrome = 1, Colour = 2 };

    Common::ByteArray payload{};
    std::size_t expectedSize = 0; ///< size of the payload, or 0 if it only ends with the next packet
    int width = 0, height = 0;    ///< 0 if only the picture itself contains the size
    int colourCode = Colour;
    std::uint64_t timestamp = 0; ///< in 100 ns
    int frameIndex = 0;
    int continuity = 0; ///< counter that the next transport packet should have
    bool isFromOurSender = false;
    bool isValid = true;
};

/// A frame for the caller: a picture in RGB24, or a payload as it was received, which has no width and
/// height.
struct DecoderFrameInfo {
    int width = 0, height = 0;
    int colourCode = H264MISBPacket::Colour;
    Common::BufferHandle data{};
    std::uint64_t timestamp = 0;
    bool isTaken = false; ///< the caller has already looked at it
};

/// Decodes the pictures of one stream, on hardware if that works.
class PictureDecoder {
public:
    PictureDecoder(int id, bool triesHardware, bool logs);

    /// Returns the next picture to be shown. With other senders than ours, this may be the picture of an
    /// earlier packet.
    std::optional<DecoderFrameInfo> decode(const H264MISBPacket& packet);
    /// Thread-safe.
    bool isHardware() const { return m_isHardware; }

private:
    bool isLate(std::uint64_t time, std::uint64_t packetTime);
    const AVFrame* decodePicture(const H264MISBPacket& packet);
    const AVFrame* openEngine(const H264MISBPacket& packet);
    void closeEngine();
    Common::BufferHandle toRgb(const AVFrame& picture, int colourCode);

    const int m_id;
    const bool m_triesHardware, m_logs;
    std::unique_ptr<DecompEngine> m_engine; ///< created with the first key frame
    std::atomic<bool> m_isHardware = false;
    std::uint64_t m_latestTime = 0; ///< time of the latest picture
    Common::PixelConverter m_converter{AV_PIX_FMT_RGB24};
};
