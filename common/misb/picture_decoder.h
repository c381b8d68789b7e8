#pragma once

#include "common/data/buffer.h"
#include "common/data/byte_array.h"
#include "common/ffmpeg/pixel_converter.h"
#include "common/misb/decomp_engine.h"

#include <atomic>
#include <optional>

/// What one PES packet carries, and what its header tells of it.
struct H264MISBPacket {
    enum ColourCode : int { Monochrome = 1, Colour = 2 };

    Common::ByteArray payload{};
    std::size_t expectedSize = 0; ///< of the payload; 0 when only the next packet ends it
    int width = 0, height = 0;    ///< 0 when only the picture tells
    int colourCode = Colour;
    std::uint64_t timestamp = 0; ///< in 100 ns
    int frameIndex = 0;
    int continuity = 0; ///< of the next transport packet
    bool isFromOurSender = false;
    bool isValid = true;
};

/// A picture for the caller: RGB24, or a payload as it came, which has no size.
struct DecoderFrameInfo {
    int width = 0, height = 0;
    int colourCode = H264MISBPacket::Colour;
    Common::BufferHandle data{};
    std::uint64_t timestamp = 0;
    bool isTaken = false; ///< somebody has looked at it
};

/// Decodes the pictures of one stream, on hardware if that works.
class PictureDecoder {
public:
    PictureDecoder(int id, bool triesHardware, bool logs);

    /// The picture that is due: other senders' may be that of an earlier packet.
    std::optional<DecoderFrameInfo> decode(const H264MISBPacket& packet);
    /// Any thread may ask.
    bool isHardware() const { return m_isHardware; }

private:
    bool isLate(std::uint64_t time, std::uint64_t packetTime);
    const AVFrame* decodePicture(const H264MISBPacket& packet);
    const AVFrame* openEngine(const H264MISBPacket& packet);
    void closeEngine();
    Common::BufferHandle toRgb(const AVFrame& picture, int colourCode);

    const int m_id;
    const bool m_triesHardware, m_logs;
    std::unique_ptr<DecompEngine> m_engine; ///< from the first key frame on
    std::atomic<bool> m_isHardware = false;
    std::uint64_t m_latestTime = 0; ///< of a picture
    Common::PixelConverter m_converter{AV_PIX_FMT_RGB24};
};
