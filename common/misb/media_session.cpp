/*
 * Decides between hardware and software, and sets up FFmpeg's encoder and decoder accordingly.
 * `open` comes first: it leaves a device in `m_hardware` if that can encode, and this pointer then
 * selects the codecs. `openEncoder` translates the settings into FFmpeg's fields and into private
 * options of the encoder, with the rate control in helpers of its own. Results of FFmpeg become a
 * `MediaStatus`.
 */
#include "common/misb/media_session.h"

#include "common/ffmpeg/hardware.h"
#include "common/ffmpeg/messages.h"
#include "common/misb/implementation.h"

#include <algorithm>
#include <cmath>
#include <limits>

extern "C" {
#include <libavutil/opt.h>
}

namespace {

// The values of `rateControlMethod`. With other numbers, `setRateControl` only sets the average
// bit rate.
enum RateControl { ConstantRate = 1, VariableRate = 2, ConstantQuantiser = 3, AverageRate = 4, Quality = 14 };

/// For the target usages from 1 to 7: FFmpeg's name for the speed, and the number of reference pictures.
constexpr struct {
    const char* name;
    int references;
} presets[] = {{"veryslow", 16}, {"slower", 8}, {"slow", 5},    {"medium", 3},
               {"fast", 2},      {"faster", 2}, {"veryfast", 1}};

void setOption(AVCodecContext& encoder, const char* name, double value) {
    av_opt_set_double(encoder.priv_data, name, value, 0); // each encoder has only some of them
}

/// Sets the highest bit rate. The encoder also needs a buffer for this, which limits the size of each
/// picture. With a buffer for more than a second, the stream would only be more demanding for receivers.
void limitRate(AVCodecContext& encoder, const EncoderSettings& settings, int kbps) {
    constexpr std::int64_t maxBufferSize = std::numeric_limits<int>::max();
    // `bufferSizeInKB` takes precedence. `bitstreamBufferSize` is in bytes.
    const std::int64_t kilobytes =
        settings.bufferSizeInKB ? settings.bufferSizeInKB : settings.bitstreamBufferSize / 1024;
    encoder.rc_max_rate = 1000LL * kbps;
    // A kilobyte has 8192 bits. At 3000 kbps, 250 KB give 2048000 bits, while 500 KB would be
    // 4096000 and are reduced to 3000000, which is one second. The 64-bit calculation comes before
    // the conversion, so large settings don't overflow.
    encoder.rc_buffer_size = int(std::min({8192 * kilobytes, encoder.rc_max_rate, maxBufferSize}));
    // The buffer can't be filled beyond its size at the start.
    encoder.rc_initial_buffer_occupancy =
        int(std::min<std::int64_t>(8192LL * settings.initialDelayInKB, encoder.rc_buffer_size));
}

void setQuantisers(AVCodecContext& encoder, const EncoderSettings& settings, bool hardware) {
    const int usual = 23; // for quantizers that aren't set
    // A missing `qpI` follows `qpP`: with 30 for `qpP` only, key frames use 30 as well, not 23.
    const int qpP = settings.qpP > 0 ? settings.qpP : usual;
    const int qpI = settings.qpI > 0 ? settings.qpI : qpP;
    setOption(encoder, "qp", qpP);
    if (hardware) {
        encoder.flags |= AV_CODEC_FLAG_QSCALE;
        encoder.global_quality = qpP * FF_QP2LAMBDA;
        encoder.i_quant_factor = 1;
        // The factor is 1, so the offset alone makes the difference: 26 for `qpP` and 23 for `qpI`
        // give -3.
        encoder.i_quant_offset = float(qpI - qpP);
    } else {
        // The software encoder takes a ratio of quantizer steps, which double every 6 levels. With
        // 26 for `qpP` and 20 for `qpI`, the factor is 0.5.
        encoder.i_quant_factor = float(std::exp2((qpI - qpP) / 6.0));
    }
}

void setRateControl(AVCodecContext& encoder, const EncoderSettings& settings, bool hardware) {
    // A maximum that is missing or below the target would contradict the target, so the target
    // replaces it.
    const int highest = std::max(settings.maxKbps, settings.targetKbps);
    if (settings.rateControlMethod != ConstantQuantiser)
        encoder.bit_rate = 1000LL * settings.targetKbps;
    switch (settings.rateControlMethod) {
    case ConstantRate:
        limitRate(encoder, settings, settings.targetKbps);
        break;
    case VariableRate:
        limitRate(encoder, settings, highest);
        break;
    case ConstantQuantiser:
        setQuantisers(encoder, settings, hardware);
        break;
    case AverageRate:
        setOption(encoder, "avbr_accuracy", settings.accuracy);
        setOption(encoder, "avbr_convergence", settings.convergence);
        break;
    case Quality:
        limitRate(encoder, settings, highest);
        // The software encoder reads "crf", the hardware encoder `global_quality`.
        setOption(encoder, "crf", settings.qvbrQuality);
        encoder.global_quality = settings.qvbrQuality;
        break;
    }
}

} // namespace

MediaStatus mediaStatus(int ffmpegResult) {
    // FFmpeg also returns positive numbers on success, such as sizes.
    if (ffmpegResult >= 0)
        return MediaOk;
    switch (ffmpegResult) {
    case AVERROR(EAGAIN):
        return MediaNeedsMoreData;
    case AVERROR(EINVAL):
        return MediaParametersInvalid;
    case AVERROR(EIO):
        return MediaDeviceLost;
    default:
        return MediaFailed;
    }
}

bool MediaSession::openHardware(int implementation) {
    const int adapter = hardwareAdapter(implementation);
    // The index is the adapter's number from 0 to 4, where 0 means that no particular device is
    // requested.
    const char* const names[] = {"hw_any", "hw", "hw2", "hw3", "hw4"};
    m_hardware = Common::openHardware(AV_HWDEVICE_TYPE_QSV, names[adapter]);
    // A device may open although its driver can't encode H.264, so an encoder is tried, too.
    if (!m_hardware || !Common::encoderOpens("h264_qsv", m_hardware.get())) {
        // The device must not remain, because its presence would make the other methods choose the
        // hardware codecs.
        m_hardware.reset();
        return false;
    }
    // Records what is really used: a request for 5 becomes 0x405, and 4, which names no adapter,
    // becomes 0x402.
    m_implementation = (adapter ? implementation & 0xF : HardwareImplementation) | VaapiAcceleration;
    return true;
}

MediaStatus MediaSession::open(int implementation) {
    Common::logMessagesOfFfmpeg();
    m_implementation = -1;
    if (implementation != SoftwareImplementation && openHardware(implementation))
        return MediaOk;
    // Only the automatic choice falls back to software. An explicit request for hardware fails
    // instead, and the session stays closed.
    if (implementation != SoftwareImplementation && implementation != AutomaticImplementation)
        return MediaFailed;
    m_implementation = SoftwareImplementation;
    return MediaOk;
}

MediaStatus MediaSession::openEncoder(const EncoderSettings& settings, int width, int height,
                                      bool separateParameterSets,
                                      Common::AvPointer<AVCodecContext>& encoder) const {
    const AVCodec* const codec = avcodec_find_encoder_by_name(m_hardware ? "h264_qsv" : "libx264");
    if (!codec || !isOpen())
        return MediaFailed;
    encoder.reset(Common::checkAllocated(avcodec_alloc_context3(codec)));
    // Chroma is stored for pairs of columns, so the size has to be even: 1921 becomes 1920.
    encoder->width = width & ~1;
    encoder->height = height & ~1;
    encoder->pix_fmt = settings.chromaMode == 2 ? AV_PIX_FMT_YUV422P : AV_PIX_FMT_NV12;
    // Timestamps count frames, so the frame rate must not be 0.
    encoder->time_base = {1, settings.frameRate};
    encoder->framerate = {settings.frameRate, 1};
    // Gray levels use the full range. Some receivers only respect this if the other color fields are set,
    // too.
    encoder->color_range = settings.chromaMode == 0 ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    encoder->colorspace = AVCOL_SPC_SMPTE170M;
    encoder->color_primaries = AVCOL_PRI_SMPTE170M;
    encoder->color_trc = AVCOL_TRC_SMPTE170M;

    // Usages out of range get the nearest preset: 0 is treated as 1, "veryslow", and 9 as 7,
    // "veryfast".
    const auto& preset = presets[std::clamp(settings.targetUsage, 1, 7) - 1];
    av_opt_set(encoder->priv_data, "preset", preset.name, 0);
    av_opt_set(encoder->priv_data, "tune", "zerolatency", 0);
    // Without this, the hardware encoder could hold back several pictures in its queue.
    // "zerolatency" does the same job for software.
    setOption(*encoder, "async_depth", 1);
    setOption(*encoder, "aud", 1); // required in transport streams
    // B-frames refer to later pictures, so the encoder would have to wait for these.
    encoder->max_b_frames = 0;
    if (settings.gopPicSize > 0)
        encoder->gop_size = settings.gopPicSize;
    // Prevents additional key frames at scene changes, so that `gop_size` determines their
    // distance.
    setOption(*encoder, "sc_threshold", 0);
    // The preset limits the number: 4 reference pictures become 3 with "medium".
    if (settings.numRefFrame > 0)
        encoder->refs = std::min(settings.numRefFrame, preset.references);
    setRateControl(*encoder, settings, m_hardware != nullptr);

    // The encoder gets a reference of its own, which it releases itself.
    if (m_hardware)
        encoder->hw_device_ctx = Common::checkAllocated(av_buffer_ref(m_hardware.get()));
    if (separateParameterSets)
        encoder->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    // After a failure, `encoder` still holds a context that isn't open, so callers have to go by
    // the status.
    return mediaStatus(avcodec_open2(encoder.get(), codec, nullptr));
}

std::unique_ptr<Common::H264Decoder> MediaSession::openDecoder() const {
    return std::make_unique<Common::H264Decoder>(0, m_hardware ? "h264_qsv" : "h264");
}
