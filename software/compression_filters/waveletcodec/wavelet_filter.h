#pragma once

#include "interfaces/compression_filter.h"
#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

#include <mutex>

/// The configuration, as stored in recordings and with cameras.
struct WaveletConfig {
    enum BayerType : std::uint32_t { AutoDetect, GbrgOrGrbg, BggrOrRggb, bayerTypeCount };
    enum Transform : std::uint32_t { None, BayerQuadrantSplit, transformCount };

    std::uint32_t quality = 4; ///< 0, the best, to 7
    std::uint32_t bayerType = AutoDetect;
    std::uint32_t transform = None;
};
static_assert(sizeof(WaveletConfig) == 12);

/// Compresses and restores the images that the host describes, with the user's settings. The main thread
/// reads and changes the settings while other threads compress and restore frames.
class WaveletFilter {
public:
    WaveletFilter(DeviceDriver::HostHandle host, DeviceDriver::HostCallback callback);

    WaveletConfig config() const;
    void setConfig(const WaveletConfig& config);

    /// The setting that determines how images are split: `bayerType` if the driver describes them as Bayer
    /// images, `transform` for all others.
    enum class Source { Bayer, Other, Unknown };
    /// Queries the host first, because it may know more than the last `info` passed to `setDataType`.
    Source refreshSource();

    /// Sets the format of the images. Returns false if they can't be compressed. For recording, `info` is the
    /// description from the camera's driver. For review, it is derived from the data type of the recording.
    /// Both descriptions must lead to the same codec format, because otherwise the frames couldn't be
    /// restored.
    bool setDataType(const StreamingDeviceInfo& info);
    /// Returns false if no format is set.
    bool compress(const std::uint8_t* frame, std::uint8_t* destination, int& length);
    /// Also returns false if `stored` isn't a frame of this format.
    bool restore(std::span<const std::uint8_t> stored, std::uint8_t* frame);

private:
    bool queryHost(StreamingDeviceInfo& info) const;
    Wavelet::BayerLayout layoutOf(const StreamingDeviceInfo& info) const;
    Wavelet::BayerLayout chooseSplit() const;

    const DeviceDriver::HostHandle m_host;
    const DeviceDriver::HostCallback m_callback;

    mutable std::mutex m_mutex;
    // Protected by `m_mutex`.
    WaveletConfig m_config;
    Source m_source = Source::Unknown;
    Wavelet::BayerLayout m_layout = Wavelet::BayerLayout::None;
    /// Null if there is no format that can be compressed.
    std::unique_ptr<Wavelet::WaveletCodec> m_codec;
    /// The last width that was reported to the user as unsupported.
    std::uint32_t m_reportedWidth = 0;
};
