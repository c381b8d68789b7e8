/*
 * Decides whether the described images can be compressed, with which codec format and which Bayer
 * split, and then passes frames to the codec. `setDataType` must succeed first, because it creates
 * the codec that `compress` and `restore` need. It also remembers the source and the layout, from
 * which the split of each frame is chosen together with the current settings. One mutex protects
 * all of this and also ensures that the codec gets only one call at a time.
 */
#include "software/compression_filters/waveletcodec/wavelet_filter.h"

#include "common/data/video_format.h"
#include "common/system/log.h"
#include "common/system/text.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

using Common::VideoFormat;
using Wavelet::BayerLayout;
using Wavelet::WaveletCodecType;

namespace {

/// Requests the configuration and the `StreamingDeviceInfo` of the filter's device. Ostrel itself always
/// returns 0.
constexpr int deviceRequest = 53;

// Raw color with two bytes per pixel doesn't count as Bayer, because `codecFor` treats it as YUV
// 4:2:2.
bool isBayer(const StreamingDeviceInfo& info) {
    return info.dataKind == StreamingDeviceInfo::Video && info.colorModel == StreamingDeviceInfo::ColorRaw &&
           info.bytesPerPixel == 1;
}

// Returns nothing for combinations that the codec has no type for. Monochrome with 12 bits in two
// bytes gives `Samples10`, but 12 bits in one byte matches neither condition and leaves the
// switch.
std::optional<WaveletCodecType> codecFor(const StreamingDeviceInfo& info) {
    const std::uint32_t bits = info.bitsPerPixel;
    switch (info.colorModel) {
    case StreamingDeviceInfo::Monochrome:
        if (info.bytesPerPixel == 1 && bits == 8)
            return WaveletCodecType::Samples8;
        if (info.bytesPerPixel == 2 && (bits == 10 || bits == 12 || bits == 14 || bits == 16))
            return WaveletCodecType::Samples10;
        break;
    case StreamingDeviceInfo::Rgb:
        if ((info.bytesPerPixel == 3 || info.bytesPerPixel == 4) && info.redBits == 8 &&
            info.greenBits == 8 && info.blueBits == 8)
            return WaveletCodecType::Rgb;
        break;
    case StreamingDeviceInfo::ColorRaw:
        if (info.bytesPerPixel == 1)
            return WaveletCodecType::Samples8;
        if (info.bytesPerPixel == 2)
            return WaveletCodecType::Yuv422;
    }
    return {};
}

/// Returns true if the rows have no padding and the bytes of each pixel are stored together.
bool isPlain(const StreamingDeviceInfo& info) {
    // Widened before multiplying, so that the product isn't cut to 32 bits. A `frameSize` of 0
    // counts as not specified.
    const std::uint64_t size = std::uint64_t(info.width) * info.height * info.bytesPerPixel;
    if (info.dataKind != StreamingDeviceInfo::Video || info.rowPadding != 0 ||
        (info.frameSize != 0 && info.frameSize != size))
        return false;
    const auto format = static_cast<VideoFormat>(info.videoFormat);
    // Cameras that compress their pictures themselves send less data than the described images have.
    const bool isCompressed = blockText(info.conversionFilters).find("h264cvt") != std::string_view::npos;
    // The packing, the filters and the video format only matter if the tag marks the extension as
    // valid. Otherwise the checks above decide alone.
    return info.extensionTag != StreamingDeviceInfo::validExtension ||
           (info.packType == 0 && !isCompressed && format != VideoFormat::Yuv420SemiPlanar &&
            format != VideoFormat::Yuv420Planar);
}

/// Returns the Bayer order in the settings for the demosaicing module of older hosts, if this entry is for
/// that module.
std::optional<BayerLayout> layoutOfEntry(const char16_t (&module)[260], const std::uint8_t* settings) {
    constexpr std::uint32_t settingsTag = 0x6743a3c3;
    std::uint32_t tag, pattern;
    // `settings` must have at least 36 bytes, because the pattern occupies bytes 32 to 35. Copying
    // works for any alignment.
    std::memcpy(&tag, settings, sizeof tag);
    std::memcpy(&pattern, settings + 32, sizeof pattern);
    std::string name = Common::toUtf8(blockText(module));
    // Changes only A to Z, so the bytes of other UTF-8 characters stay intact.
    std::transform(name.begin(), name.end(), name.begin(),
                   [](char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; });
    if (name.find("mosaicfilter.dll") == std::string::npos || tag != settingsTag || pattern > 3)
        return {};
    // Patterns 0 and 1 have green first, 2 and 3 have it second. Greater ones were rejected above.
    return pattern < 2 ? BayerLayout::GreenFirst : BayerLayout::GreenSecond;
}

} // namespace

WaveletFilter::WaveletFilter(DeviceDriver::HostHandle host, DeviceDriver::HostCallback callback)
    : m_host(host), m_callback(callback) {}

// Settings

WaveletConfig WaveletFilter::config() const {
    const std::lock_guard lock(m_mutex);
    return m_config;
}

void WaveletFilter::setConfig(const WaveletConfig& config) {
    const std::lock_guard lock(m_mutex);
    m_config = config;
}

WaveletFilter::Source WaveletFilter::refreshSource() {
    const auto info = std::make_unique<StreamingDeviceInfo>();
    // Queried before locking, so that threads with frames don't wait for the host. If the query
    // fails, the source from the last `setDataType` remains.
    const bool hasDeviceInfo = queryHost(*info);
    const std::lock_guard lock(m_mutex);
    if (hasDeviceInfo)
        m_source = isBayer(*info) ? Source::Bayer : Source::Other;
    return m_source;
}

bool WaveletFilter::queryHost(StreamingDeviceInfo& info) const {
    // The request also delivers the configuration, so it needs a buffer, although only `info` is
    // used.
    std::uint8_t config[StreamingDeviceInfo::configSize];
    return m_callback && m_host && m_callback(deviceRequest, m_host, 1, 0, 0, 0, config, &info, nullptr, 0);
}

// The format

bool WaveletFilter::setDataType(const StreamingDeviceInfo& info) {
    // This calls the host too, so it comes before the lock.
    const BayerLayout layout = layoutOf(info);
    const std::lock_guard lock(m_mutex);
    // Removed first, so that after each `return false` below, no frame is processed with the
    // previous format.
    m_codec.reset();
    m_source = isBayer(info) ? Source::Bayer : Source::Other;
    m_layout = layout;
    const std::optional<WaveletCodecType> type = codecFor(info);
    if (!type || !isPlain(info))
        return false;
    if (info.width % 8 != 0) {
        char16_t title[] = u"Unable to compress image.";
        char16_t text[] = u"Wavelet compression can only be done on images with widths divisible by 8.";
        // The host may set the same format several times, but this should be reported only once.
        if (m_callback && std::exchange(m_reportedWidth, info.width) != info.width)
            m_callback(DeviceDriver::ShowMessage, m_host, Common::Log::Warning, 0, 0, 0, nullptr, title, text,
                       0);
        return false;
    }
    // Allows the next report. A width of 1284 is reported once, even if it is set repeatedly, but
    // again if 1280 was set in between.
    m_reportedWidth = 0;
    m_codec = std::make_unique<Wavelet::WaveletCodec>(
        Wavelet::WaveletFormat{*type, info.width, info.height, info.bytesPerPixel, info.bitsPerPixel});
    return true;
}

// The demosaicing settings of the device take precedence over the described format, and the first
// entry before the second. Without either, green comes second only for RGGB and BGGR in a valid
// extension. Everything else gets `GreenFirst`, including images that aren't Bayer.
BayerLayout WaveletFilter::layoutOf(const StreamingDeviceInfo& info) const {
    if (const auto device = std::make_unique<StreamingDeviceInfo>(); queryHost(*device)) {
        if (const auto layout = layoutOfEntry(device->entry1Module, device->entry1Settings))
            return *layout;
        if (const auto layout = layoutOfEntry(device->entry2Module, device->entry2Settings))
            return *layout;
    }
    const auto format = static_cast<VideoFormat>(info.videoFormat);
    const bool isGreenSecond = info.extensionTag == StreamingDeviceInfo::validExtension &&
                               (format == VideoFormat::BayerRggb || format == VideoFormat::BayerBggr);
    return isGreenSecond ? BayerLayout::GreenSecond : BayerLayout::GreenFirst;
}

// Frames

bool WaveletFilter::compress(const std::uint8_t* frame, std::uint8_t* destination, int& length) {
    const std::lock_guard lock(m_mutex);
    if (!m_codec)
        return false;
    // Quality and split are read for each frame, so new settings apply from the next frame on.
    length = static_cast<int>(m_codec->compress(frame, destination, m_config.quality, chooseSplit()));
    return true;
}

/// The codec can only split samples of a single byte.
BayerLayout WaveletFilter::chooseSplit() const {
    // Other images are split only if the user chose this, and then in the order that `layoutOf`
    // found.
    if (m_source != Source::Bayer)
        return m_config.transform == WaveletConfig::BayerQuadrantSplit ? m_layout : BayerLayout::None;
    switch (m_config.bayerType) {
    case WaveletConfig::AutoDetect:
        return m_layout;
    case WaveletConfig::BggrOrRggb:
        return BayerLayout::GreenSecond;
    // Also handles numbers without a meaning, such as 7, because `setConfig` accepts any value.
    default:
        return BayerLayout::GreenFirst;
    }
}

bool WaveletFilter::restore(std::span<const std::uint8_t> stored, std::uint8_t* frame) {
    const std::lock_guard lock(m_mutex);
    // Needs no settings, because the layout is stored with the frame.
    return m_codec && m_codec->restore(stored, frame);
}
