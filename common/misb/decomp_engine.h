#pragma once

#include "common/misb/engine_log.h"
#include "common/misb/media_session.h"

#include <vector>

/// Decodes H.264, on hardware or in software: the caller asks for the one, then the other.
class DecompEngine : public iDecompEngine {
public:
    DecompEngine(int implementation, int id, bool logging);

    bool init(const std::uint8_t* header, int length) override;
    bool decode(const std::uint8_t* data, int length, const std::uint8_t** picture, int* format) override;
    void getLastError(char* buffer, int bufferSize) override;
    std::uint16_t codedWidth() override;
    std::uint16_t codedHeight() override;
    std::uint16_t cropWidth() override;
    std::uint16_t cropHeight() override;
    std::uint16_t chromaFormat() override;
    bool isInitialized() override;
    int requestedImplementation() override;
    int implementationKind() override;
    int hardwareAdapter() override;

    /// The picture of the last successful `decode` as it left the decoder, in its visible
    /// size; null without one. It tells its colours and its `pts`, and holds until the next.
    const AVFrame* picture() const { return m_picture; }
    /// As the others. `time` comes back as the `pts` of the picture that the unit is of.
    bool init(const std::uint8_t* header, int length, std::int64_t time);
    bool decode(const std::uint8_t* data, int length, std::int64_t time);

private:
    struct Shape {
        int width = 0, height = 0, pixels = AV_PIX_FMT_NONE;
    };
    /// Of the picture, or of the stream while none is due.
    Shape shape() const;
    bool copyPicture();

    const int m_requested;
    const EngineLog m_log;
    MediaSession m_session;
    std::unique_ptr<Common::H264Decoder> m_decoder; ///< from `init` on
    const AVFrame* m_picture = nullptr;
    std::vector<std::uint8_t> m_planes; ///< the picture as callers of the interface get it
};
