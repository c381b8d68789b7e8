#include "software/file_export_filters/mp4/video_encoder.h"

#include "common/system/raise.h"
#include "software/file_export_filters/mp4/mp4_settings.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

extern "C" {
#include <libavutil/opt.h>
}

using Common::raiseUnlogged;
using namespace Mp4Settings;

namespace Mp4 {

namespace {

const char* encoderName(const QString& codec) {
    if (codec.contains("H.264"))
        return isQuickSyncCodec(codec) ? "h264_qsv" : isNvidiaCodec(codec) ? "h264_nvenc" : "libx264";
    if (codec.contains("H.265"))
        return isQuickSyncCodec(codec) ? "hevc_qsv" : isNvidiaCodec(codec) ? "hevc_nvenc" : "libx265";
    if (codec == "MPEG-4")
        return "mpeg4";
    // MP4 files don't support these two. Creating the file reports this error.
    if (codec == "No Compression")
        return "rawvideo";
    if (codec == "FFV1")
        return "ffv1";
    if (isVc3Codec(codec))
        raiseUnlogged("This codec is only available for the MOV and MXF formats.");
    raiseUnlogged(Common::text("Unsupported codec \"", codec.toStdString(), "\"."));
}

const AVCodec* findEncoder(const QString& codec) {
    if (const AVCodec* encoder = avcodec_find_encoder_by_name(encoderName(codec)))
        return encoder;
    if (isQuickSyncCodec(codec))
        raiseUnlogged("The codec selected may not be supported for Intel Quick Sync. "
                      "Please try again without this option enabled.");
    if (isNvidiaCodec(codec))
        raiseUnlogged("The codec selected may not be supported for NVIDIA encoding. "
                      "Please try again without this option enabled.");
    raiseUnlogged(
        "The selected codec cannot be used to encode the video (possibly due to licensing restrictions).");
}

AVPixelFormat pixelsFor(const AVCodec& codec, const QString& choice) {
    if (choice == "8 Bit Grayscale")
        return AV_PIX_FMT_GRAY8;
    if (choice == "16 Bit Grayscale")
        return AV_PIX_FMT_GRAY16LE;
    return codec.id == AV_CODEC_ID_H264 || codec.id == AV_CODEC_ID_HEVC ? AV_PIX_FMT_NV12
                                                                        : AV_PIX_FMT_YUV420P;
}

/// The names of x264's speeds for each encoder.
struct Speed {
    const char *x264, *quickSync, *nvidia;
};
constexpr Speed speedNames[] = {
    {"ultrafast", "veryfast", "p1"}, {"superfast", "veryfast", "p1"}, {"veryfast", "veryfast", "p2"},
    {"faster", "faster", "p3"},      {"fast", "fast", "p3"},          {"medium", "medium", "p4"},
    {"slow", "slow", "p5"},          {"slower", "slower", "p6"},      {"veryslow", "veryslow", "p7"}};

QString speedFor(const QString& codec, const QString& speed) {
    for (const Speed& names : speedNames)
        if (speed == names.x264)
            return isQuickSyncCodec(codec) ? names.quickSync : isNvidiaCodec(codec) ? names.nvidia : speed;
    return speed;
}

bool isHardwareCodec(const QString& codec) {
    return isQuickSyncCodec(codec) || isNvidiaCodec(codec);
}

/// Hardware has fewer profiles than x264.
QString profileFor(const QString& codec, const QString& profile) {
    if (isH265Codec(codec))
        return "main";
    return isHardwareCodec(codec) && profile != "baseline" && profile != "main" ? "high" : profile;
}

void setOption(AVCodecContext& encoder, const char* name, const QString& value) {
    av_opt_set(encoder.priv_data, name, value.toLatin1(), 0);
}

void setBitRates(AVCodecContext& encoder, const ExportSettingsStore& settings) {
    const auto bitsPerSecond = [&](const char* name) {
        // FFmpeg terminates the program if the rate is 0.
        return std::clamp(settings.value(name).toInt(), 1, bitRates.maximum) * 1024;
    };
    const int target = bitsPerSecond(targetBitRate);
    const int maximum = std::max(target, bitsPerSecond(maximumBitRate));
    encoder.bit_rate = target;
    encoder.bit_rate_tolerance = maximum - target;
    encoder.rc_max_rate = maximum;
    encoder.rc_buffer_size = maximum; // for one second
}

void setQuality(AVCodecContext& encoder, const QString& codec, const QString& value) {
    if (isQuickSyncCodec(codec)) {
        encoder.global_quality = value.toInt();
    } else if (isNvidiaCodec(codec)) {
        encoder.bit_rate = 0;
        setOption(encoder, "rc", "vbr");
        setOption(encoder, "cq", value);
    } else {
        setOption(encoder, "crf", value);
    }
}

/// Several B pictures in a row would take a fifth of x264's time, and save nothing, because of the noise from
/// cameras. Without them, pictures lose some quality. Steadier quantizers compensate for this.
void spareBPictures(AVCodecContext& encoder) {
    encoder.max_b_frames = 1;
    encoder.qcompress = 0.61F;
}

void setOptions(AVCodecContext& encoder, const ExportSettingsStore& settings) {
    const QString codec = settings.value(Mp4Settings::codec).toString();
    const bool isH26x = encoder.codec_id == AV_CODEC_ID_H264 || encoder.codec_id == AV_CODEC_ID_HEVC;
    // MPEG-4 has no quality setting. The other codecs use it unless a bit rate is set.
    if (!isH26x || (settings.value(useBitRate).toBool() && settings.value(targetBitRate).toInt() > 0))
        setBitRates(encoder, settings);
    else
        setQuality(encoder, codec, settings.value(quality).toString());
    if (!isH26x)
        return;

    const QString level = settings.value(encoderLevel).toString();
    if (level != "Auto") {
        encoder.level = int(level.toDouble() * 10 + 0.5);
        // NVIDIA's encoders have their own option for the level. H.265 lacks some of the levels.
        if (av_opt_find(encoder.priv_data, level.toLatin1(), "level", 0, 0))
            setOption(encoder, "level", level);
    }
    const bool hasGroups = settings.value(useGroups).toBool();
    encoder.keyint_min = hasGroups ? 25 : 1;
    encoder.gop_size = hasGroups ? 250 : 1;
    if (!hasGroups)
        encoder.max_b_frames = 0; // otherwise, some hardware rejects such short groups
    if (settings.value(setSpeed).toBool()) {
        const QString chosen = settings.value(speed).toString();
        setOption(encoder, "preset", speedFor(codec, chosen));
        // The fastest speed has no B pictures, and some hardware rejects them.
        if (!isHardwareCodec(codec) && (chosen == "superfast" || chosen == "veryfast"))
            spareBPictures(encoder);
    }
    if (settings.value(setProfile).toBool())
        setOption(encoder, "profile", profileFor(codec, settings.value(profile).toString()));
}

/// Maximum number of columns and rows.
constexpr int maxMpeg4Side = 8191, maxH264Side = 16384;

/// Throws if the encoder can't encode pictures of its size, and says which sizes it takes.
void checkSize(const AVCodecContext& encoder) {
    // H.264 and H.265 only take even sizes, so a single row or column has already been cropped to nothing.
    if (encoder.width == 0 || encoder.height == 0)
        raiseUnlogged("H.264 and H.265 need pictures with at least 2 rows and 2 columns. Please choose the "
                      "codec \"MPEG-4\", or larger pictures in the camera's settings.");
    const int size = std::max(encoder.width, encoder.height);
    if (encoder.codec_id == AV_CODEC_ID_MPEG4 && size > maxMpeg4Side)
        raiseUnlogged(Common::text("MPEG-4 takes pictures of up to ", maxMpeg4Side, " x ", maxMpeg4Side,
                                   " pixels, H.264 (using x264) of up to ", maxH264Side, " x ", maxH264Side,
                                   '.'));
    if (encoder.codec_id == AV_CODEC_ID_H264 && size > maxH264Side)
        raiseUnlogged(Common::text("H.264 takes pictures of up to ", maxH264Side, " x ", maxH264Side,
                                   " pixels. Please export a part of them, or make them smaller."));
}

/// What players of each level of H.264 can do, in blocks of 16 x 16 pixels.
constexpr struct {
    int level;
    std::int64_t blocksPerSecond, blocksPerPicture;
} levelLimits[] = {{10, 1485, 99},     {11, 3000, 396},     {12, 6000, 396},     {13, 11880, 396},
                   {20, 11880, 396},   {21, 19800, 792},    {22, 20250, 1620},   {30, 40500, 1620},
                   {31, 108000, 3600}, {32, 216000, 5120},  {40, 245760, 8192},  {41, 245760, 8192},
                   {42, 522240, 8704}, {50, 589824, 22080}, {51, 983040, 36864}, {52, 2073600, 36864}};

/// Returns the nearest rate that the encoder can express.
AVRational rationalRate(double frameRate, AVCodecID codec) {
    const auto thousandths = std::int64_t(std::lround(1000 * std::clamp(frameRate, 0.001, 1e6)));
    AVRational rate;
    av_reduce(&rate.num, &rate.den, thousandths, 1000,
              codec == AV_CODEC_ID_MPEG4 ? 65535 : std::numeric_limits<int>::max());
    return rate;
}

} // namespace

Common::AvPointer<AVCodecContext> makeVideoEncoder(const ExportSettingsStore& settings, int width,
                                                   int height) {
    const AVCodec* const codec = findEncoder(settings.value(Mp4Settings::codec).toString());
    Common::AvPointer<AVCodecContext> encoder(Common::checkAllocated(avcodec_alloc_context3(codec)));
    encoder->width = width;
    encoder->height = height;
    encoder->pix_fmt = pixelsFor(*codec, settings.value(pixelFormat).toString());
    encoder->thread_count = 0; // as many as there are processors
    // If each thread had its own picture, 26 megapixels would take 4 GB.
    constexpr std::int64_t largePicture = 10'000'000;
    if (std::int64_t(width) * height > largePicture)
        encoder->thread_type = FF_THREAD_SLICE;
    encoder->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    // These are the colors that `convertToFormat` produces.
    encoder->color_range = AVCOL_RANGE_MPEG;
    encoder->colorspace = AVCOL_SPC_SMPTE170M;
    encoder->color_primaries = AVCOL_PRI_BT709;
    encoder->color_trc = AVCOL_TRC_BT709;
    setOptions(*encoder, settings);
    return encoder;
}

void openVideoEncoder(AVCodecContext& encoder, const QString& codec, double frameRate) {
    encoder.framerate = rationalRate(frameRate, encoder.codec_id);
    encoder.time_base = av_inv_q(encoder.framerate);
    checkSize(encoder);
    if (frameRate < 1) // the buffer for one second is too small for a frame
        encoder.rc_max_rate = encoder.rc_buffer_size = 0;
    const int error = avcodec_open2(&encoder, nullptr, nullptr);
    if (error >= 0)
        return;
    const bool hasNoHardware =
        error == AVERROR(ENOSYS) || error == AVERROR(EPERM) || error == AVERROR_UNKNOWN;
    if (hasNoHardware && isQuickSyncCodec(codec))
        raiseUnlogged("Hardware does not support Intel Quick Sync.");
    if (hasNoHardware && isNvidiaCodec(codec))
        raiseUnlogged("Hardware does not support NVIDIA encoding.");
    if (error == AVERROR(EACCES))
        raiseUnlogged(
            "Failed to start export. Please try running your application again as an administrator.");
    raiseUnlogged(Common::text("The codec can't encode pictures of ", encoder.width, " x ", encoder.height,
                               " pixels with these settings (", errorText(error),
                               "). Please choose another codec."));
}

bool breaksLevel(const AVCodecContext& encoder) {
    const std::int64_t blocks = std::int64_t((encoder.width + 15) / 16) * ((encoder.height + 15) / 16);
    return encoder.codec_id == AV_CODEC_ID_H264 && std::ranges::any_of(levelLimits, [&](const auto& limit) {
               return limit.level == encoder.level &&
                      (blocks > limit.blocksPerPicture ||
                       double(blocks) * av_q2d(encoder.framerate) > double(limit.blocksPerSecond));
           });
}

std::string errorText(int error) {
    char text[AV_ERROR_MAX_STRING_SIZE] = "";
    av_strerror(error, text, sizeof text);
    return text;
}

} // namespace Mp4
