#pragma once

#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"
#include "supplementary/devicedrivers/dshowcam/picture_queue.h"

#include <optional>

namespace DirectShow {

/// The open device of one camera, in the mode that `bestMode` chose according to the settings. A
/// `VideoStream` receives the device's data, and a `PictureQueue` makes pictures of it. Other programs can
/// use the device as long as it isn't streaming.
class CaptureSource {
public:
    /// Throws a `Problem` if the device can't be used.
    CaptureSource(const CaptureDevice& device, const StoredConfig& config);

    const VideoNode& node() const { return m_node; }
    const CaptureDevice& device() const { return m_device; }
    bool isConnected() const;
    /// Selects a mode according to the settings. It takes effect the next time that `start` is called.
    void chooseMode(const DirectShowConfig& config);
    /// Returns true if the device still offers the selected mode. Other programs can change what the device
    /// sends.
    bool hasMode() const;
    const FrameFormat& format() const { return m_format; }
    const CaptureMode& mode() const { return m_mode; }

    void start();
    void stop();
    bool isStreaming() const { return m_stream.has_value(); }

    // Only while the device is streaming, and only on one thread at a time
    const v4l2_pix_format& pixels() const { return m_pixels; }
    VideoStream& stream() { return *m_stream; }
    PictureQueue& pictures() { return *m_pictures; }

private:
    void restore(const SourceSettings& settings) const;
    v4l2_format wantedFormat() const;
    bool isMode(const v4l2_pix_format& pixels) const;
    void setMode();
    void startStream();

    const CaptureDevice m_device;
    DeviceReservation m_reservation;
    const VideoNode m_node;
    CaptureMode m_mode;
    FrameFormat m_format;
    v4l2_pix_format m_pixels{};
    std::optional<VideoStream> m_stream;
    std::optional<PictureQueue> m_pictures;
};

} // namespace DirectShow
