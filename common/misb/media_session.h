#pragma once

#include "common/ffmpeg/h264_decoder.h"
#include "common/misb/qvmisb.h"

#include <memory>

/// The result of a call. The log contains these numbers.
enum MediaStatus : int {
    MediaOk = 0,
    MediaFailed = -1,
    MediaNeedsMoreData = -10,
    MediaParametersInvalid = -15,
    MediaDeviceLost = -17,
};

MediaStatus mediaStatus(int ffmpegResult);

/// Opens FFmpeg's H.264 encoder or decoder for an engine, either on hardware with Intel Quick Sync or in
/// software.
class MediaSession {
public:
    /// Uses hardware only if it can encode.
    MediaStatus open(int implementation);
    bool isOpen() const { return m_implementation >= 0; }
    int implementation() const { return m_implementation; }

    /// Opens an encoder that immediately returns an access unit for each picture. Key frames contain their
    /// parameter sets. If `separateParameterSets` is true, these are only in the encoder's `extradata`. If
    /// the size is odd, the last column or row is omitted.
    MediaStatus openEncoder(const EncoderSettings& settings, int width, int height,
                            bool separateParameterSets, Common::AvPointer<AVCodecContext>& encoder) const;

    std::unique_ptr<Common::H264Decoder> openDecoder() const;

private:
    bool openHardware(int implementation);

    int m_implementation = -1;
    Common::AvPointer<AVBufferRef> m_hardware;
};
