#pragma once

#include "interfaces/compression_filter.h"
#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

#include <mutex>

/// As recordings and cameras store it.
struct WaveletConfig {
    enum BayerType : std::uint32_t { AutoDetect, GbrgOrGrbg, BggrOrRggb, bayerTypeCount };
    enum Transform : std::uint32_t { None, BayerQuadrantSplit, transformCount };

    std::uint32_t quality = 4; ///< 0, the best, to 7
    std::uint32_t bayerType = AutoDetect;
    std::uint32_t transform = None;
};
static_assert(sizeof(WaveletConfig) == 12);

/// The codec as the host uses it: for the images that a block describes, with the user's settings.
/// The main thread asks and changes them while others compress and restore.
class WaveletFilter {
public:
    WaveletFilter(DeviceDriver::HostHandle host, DeviceDriver::HostCallback callback);

    WaveletConfig config() const;
    void setConfig(const WaveletConfig& config);

    /// Which of the settings splits the images: `bayerType` for Bayer ones that their driver
    /// describes as such, `transform` for all others.
    enum class Source { Bayer, Other, Unknown };
    /// Asks the host, if that knows more than the last block.
    Source refreshSource();

    /// Sets the format of the images. Returns false if they can't be compressed. For recording, `info` is the
    /// description from the camera's driver. For review, it is derived from the data type of the recording.
    /// Both descriptions must lead to the same codec format, because otherwise the frames couldn't be
    /// restored.
    bool setDataType(const StreamingDeviceInfo& info);
    /// False without a format.
    bool compress(const std::uint8_t* frame, std::uint8_t* destination, int& length);
    /// False as well when this is no frame of the format.
    bool restore(std::span<const std::uint8_t> stored, std::uint8_t* frame);

private:
    bool queryHost(StreamingDeviceInfo& info) const;
    Wavelet::BayerLayout layoutOf(const StreamingDeviceInfo& info) const;
    Wavelet::BayerLayout chooseSplit() const;

    const DeviceDriver::HostHandle m_host;
    const DeviceDriver::HostCallback m_callback;

    mutable std::mutex m_mutex;
    // Guarded by `m_mutex`.
    WaveletConfig m_config;
    Source m_source = Source::Unknown;
    Wavelet::BayerLayout m_layout = Wavelet::BayerLayout::None;
    /// Null without a format that can be compressed.
    std::unique_ptr<Wavelet::WaveletCodec> m_codec;
    /// The latest one that the user was told of.
    std::uint32_t m_reportedWidth = 0;
};
