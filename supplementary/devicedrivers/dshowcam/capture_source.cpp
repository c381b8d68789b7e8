#include "supplementary/devicedrivers/dshowcam/capture_source.h"

#include "supplementary/devicedrivers/common/problem.h"

#include <limits>

namespace DirectShow {

using DeviceDriver::Problem;

namespace {

const Problem unusableFormat{"Please choose another video format.", "DirectX Internal Error"};

} // namespace

CaptureSource::CaptureSource(const CaptureDevice& device, const DirectShowConfig& config)
    : m_device(device), m_node(device.path) {
    if (!m_hold.take(device.socket))
        throw Problem{"The selected camera cannot be used because it is currently locked\n"
                      "by another device.  Please select a different camera to use.",
                      "Camera in use"};
    v4l2_capability capability;
    if (const int error = m_node.request(VIDIOC_QUERYCAP, &capability))
        throw Problem{device.name + ": " + captureProblem(error)};
    chooseMode(config);
}

bool CaptureSource::isConnected() const {
    v4l2_capability capability;
    return m_node.request(VIDIOC_QUERYCAP, &capability) == 0;
}

void CaptureSource::chooseMode(const DirectShowConfig& config) {
    const PixelType& type = pixelTypeAt(config.pixelType);
    const std::vector<CaptureMode> modes = captureModes(m_node);
    const auto positive = [](std::int32_t number) { return number > 0 ? std::uint32_t(number) : 0; };
    const CaptureMode* mode =
        bestMode(modes, {positive(config.width), positive(config.height), positive(config.interval)}, type);
    if (!mode) {
        // Nobody has chosen a size, or another device had it.
        const CaptureMode current = currentMode(m_node);
        mode = bestMode(modes, {current.width, current.height, positive(config.interval)}, type);
    }
    if (!mode)
        throw unusableFormat;
    const FrameFormat format{&type, mode->width, mode->height};
    if (format.size() == 0 || format.size() > std::numeric_limits<std::int32_t>::max())
        throw unusableFormat;
    m_mode = *mode;
    m_format = format;
}

void CaptureSource::setMode() {
    v4l2_format format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    format.fmt.pix.width = m_mode.width;
    format.fmt.pix.height = m_mode.height;
    format.fmt.pix.pixelformat = m_mode.source->code;
    if (const int error = m_node.request(VIDIOC_S_FMT, &format))
        throw Problem{m_device.name + ": " + captureProblem(error)};
    m_pixels = format.fmt.pix;
    if (m_pixels.width != m_mode.width || m_pixels.height != m_mode.height ||
        m_pixels.pixelformat != m_mode.source->code)
        throw unusableFormat;

    v4l2_streamparm rate{};
    rate.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    rate.parm.capture.timeperframe = {static_cast<std::uint32_t>(m_mode.interval), 10'000'000};
    // Not every device has one to choose.
    if (m_mode.interval > 0)
        m_node.request(VIDIOC_S_PARM, &rate);
}

void CaptureSource::start() {
    stop();
    setMode();
    m_converter.emplace(m_pixels, m_format);
    m_stream.emplace(m_node);
}

void CaptureSource::stop() {
    m_stream.reset();
    m_converter.reset();
}

} // namespace DirectShow
