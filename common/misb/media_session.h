#pragma once

#include "common/ffmpeg/h264_decoder.h"
#include "common/misb/qvmisb.h"

#include <memory>

/// What came of a call, in the numbers by which the log tells it.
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
    /// Hardware counts only when it encodes.
    MediaStatus open(int implementation);
    bool isOpen() const { return m_implementation >= 0; }
    int implementation() const { return m_implementation; }

    /// The encoder gives one access unit for each picture, at once. Key frames have their
    /// parameter sets with them, unless those are to be in its `extradata` alone. Of an odd
    /// size, the last column or row is left out.
    MediaStatus openEncoder(const EncoderSettings& settings, int width, int height,
                            bool separateParameterSets, Common::AvPointer<AVCodecContext>& encoder) const;

    std::unique_ptr<Common::H264Decoder> openDecoder() const;

private:
    bool openHardware(int implementation);

    int m_implementation = -1;
    Common::AvPointer<AVBufferRef> m_hardware;
};
