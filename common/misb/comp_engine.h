#pragma once

#include "common/misb/engine_log.h"
#include "common/misb/media_session.h"

/// Encodes pictures to H.264, using the hardware or software that its session has found.
class CompEngine : public iCompEngine {
public:
    CompEngine(int implementation, int id, bool logging);

    void getLastError(char* buffer, int bufferSize) override;
    bool init(const EncoderSettings& settings, int width, int height) override;
    bool compress(const std::uint8_t* luma, const std::uint8_t* chroma, const std::uint8_t* secondChroma,
                  std::int64_t frameNumber, bool verbose, bool* deviceLost) override;
    bool close() override;
    bool getDefaultSettings(EncoderSettings* settings) override;
    std::uint32_t encodedSize() override;
    const std::uint8_t* encodedData() override;
    std::uint16_t frameType() override;
    const std::uint8_t* spsData() override;
    const std::uint8_t* ppsData() override;
    std::uint16_t spsSize() override;
    std::uint16_t ppsSize() override;
    int implementation() override;
    int implementationKind() override;
    int hardwareAdapter() override;

private:
    bool check(MediaStatus status, const char* call);
    MediaStatus encode();
    void copyPicture(const std::uint8_t* luma, const std::uint8_t* chroma, const std::uint8_t* secondChroma);
    void readParameterSets();

    const int m_id;
    const EngineLog m_log;
    std::string m_error;
    MediaSession m_session;

    // The following members are valid from `init` until `close`.
    EncoderSettings m_settings{};
    int m_width = 0, m_height = 0; ///< size of the caller's pictures
    Common::AvPointer<AVCodecContext> m_encoder;
    Common::AvPointer<AVFrame> m_picture;
    Common::AvPointer<AVPacket> m_encoded;
    std::string m_sps, m_pps; ///< with their start codes
};
