#pragma once

#include "common/misb/engine_log.h"
#include "common/misb/media_session.h"

#include <vector>

/// Decodes H.264, either on hardware or in software. If hardware doesn't work, the caller has to create
/// another engine for software.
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

    /// Returns the picture from the last call to `init` or `decode` as the decoder delivered it, with its
    /// visible size, colors and `pts`. Returns null if there was none. The picture is valid until the next
    /// call.
    const AVFrame* picture() const { return m_picture; }
    /// Like the functions above. `time` is returned as the `pts` of the picture in this access unit.
    bool init(const std::uint8_t* header, int length, std::int64_t time);
    bool decode(const std::uint8_t* data, int length, std::int64_t time);

private:
    struct Shape {
        int width = 0, height = 0, pixels = AV_PIX_FMT_NONE;
    };
    /// Returns the shape of the picture. If there is none yet, returns the shape of the stream.
    Shape shape() const;
    bool copyPicture();

    const int m_requested;
    const EngineLog m_log;
    MediaSession m_session;
    std::unique_ptr<Common::H264Decoder> m_decoder; ///< from `init` on
    const AVFrame* m_picture = nullptr;
    std::vector<std::uint8_t> m_planes; ///< the picture as clients of the library get it
};
