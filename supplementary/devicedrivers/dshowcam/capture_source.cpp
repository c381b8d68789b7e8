#include "supplementary/devicedrivers/dshowcam/capture_source.h"

#include "supplementary/devicedrivers/common/problem.h"

#include <boost/algorithm/string/join.hpp>

#include <algorithm>
#include <limits>
#include <utility>

namespace DirectShow {

using DeviceDriver::Problem;

namespace {

Problem unusableFormat(const std::string& choices = "") {
    return {"Please choose another video format." + choices, "DirectX Internal Error"};
}

/// Returns an error message that lists the device's formats, none of which can be shown.
std::string unknownFormats(const VideoNode& node) {
    std::vector<std::string> names;
    v4l2_fmtdesc format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    for (; node.request(VIDIOC_ENUM_FMT, &format) == 0; ++format.index)
        names.push_back(videoText(format.description));
    return names.empty() ? "The device has no pictures at present."
                         : "The device has no pictures that can be shown, only these: " +
                               boost::algorithm::join(names, ", ") + ".";
}

} // namespace

CaptureSource::CaptureSource(const CaptureDevice& device, const StoredConfig& config)
    : m_device(device), m_node(device.path) {
    if (!m_reservation.tryReserve(device.location))
        throw Problem{"The selected camera cannot be used because it is currently locked\n"
                      "by another device.  Please select a different camera to use.",
                      "Camera in use"};
    v4l2_capability capability;
    if (const int error = m_node.request(VIDIOC_QUERYCAP, &capability))
        throw Problem{device.name + ": " + captureProblem(error)};
    restore(config.source);
    chooseMode(config.settings);
}

void CaptureSource::restore(const SourceSettings& settings) const {
    if (m_device.name.compare(0, sizeof settings.model - 1, settings.model) != 0)
        return;
    // The order is important, because each of these settings may reset others to their defaults.
    if (int input = settings.input - 1; input >= 0)
        m_node.request(VIDIOC_S_INPUT, &input);
    if (v4l2_std_id standard = settings.standard)
        m_node.request(VIDIOC_S_STD, &standard);
    const auto count = std::clamp<std::int32_t>(settings.controlCount, 0, settings.controls.size());
    // Set all of them twice, because some are locked until another one is set.
    for (int round = 0; round < 2; ++round) {
        for (int i = 0; i < count; ++i) {
            v4l2_control control{settings.controls[i].id, settings.controls[i].value};
            m_node.request(VIDIOC_S_CTRL, &control);
        }
    }
}

bool CaptureSource::isConnected() const {
    v4l2_capability capability;
    return m_node.request(VIDIOC_QUERYCAP, &capability) == 0;
}

void CaptureSource::chooseMode(const DirectShowConfig& config) {
    const PixelType& type = pixelTypeAt(config.pixelType);
    const std::vector<CaptureMode> modes = captureModes(m_node);
    const auto positive = [](std::int32_t number) { return number > 0 ? std::uint32_t(number) : 0; };
    if (modes.empty())
        throw Problem{m_device.name + ": " + unknownFormats(m_node)};
    const std::int64_t interval = positive(config.interval);
    WantedMode wanted{positive(config.width), positive(config.height), interval};
    const CaptureMode* mode = bestMode(modes, wanted, type);
    if (!mode) {
        // The user hasn't selected a size, or has selected it for another device. Use the current size.
        const CaptureMode current = currentMode(m_node);
        wanted = {current.width, current.height, interval};
        mode = bestMode(modes, wanted, type);
    }
    const auto hasPresentSize = [&](const CaptureMode& each) {
        return each.width == wanted.width && each.height == wanted.height;
    };
    if (!mode && std::none_of(modes.begin(), modes.end(), hasPresentSize)) {
        // The device only supports the current size in a format that can't be shown, such as H.264. Use the
        // largest size that can be shown.
        for (const CaptureMode& each : modes) {
            const CaptureMode* const other = bestMode(modes, {each.width, each.height, interval}, type);
            if (other && (!mode || std::uint64_t(other->width) * other->height >
                                       std::uint64_t(mode->width) * mode->height))
                mode = other;
        }
    }
    if (!mode)
        throw unusableFormat(otherChoices(modes, wanted, type));
    const FrameFormat format{&type, mode->width, mode->height};
    if (format.size() == 0 || format.size() > std::numeric_limits<std::int32_t>::max())
        throw unusableFormat();
    m_mode = *mode;
    m_format = format;
}

v4l2_format CaptureSource::wantedFormat() const {
    v4l2_format format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    format.fmt.pix.width = m_mode.width;
    format.fmt.pix.height = m_mode.height;
    format.fmt.pix.pixelformat = m_mode.source->code;
    return format;
}

bool CaptureSource::isMode(const v4l2_pix_format& pixels) const {
    return pixels.width == m_mode.width && pixels.height == m_mode.height &&
           pixels.pixelformat == m_mode.source->code;
}

bool CaptureSource::hasMode() const {
    v4l2_format format = wantedFormat();
    // Some devices don't support this request. Then assume that the mode is still available.
    return m_node.request(VIDIOC_TRY_FMT, &format) != 0 || isMode(format.fmt.pix);
}

void CaptureSource::setMode() {
    v4l2_format format = wantedFormat();
    if (const int error = m_node.request(VIDIOC_S_FMT, &format))
        throw Problem{m_device.name + ": " + captureProblem(error)};
    m_pixels = format.fmt.pix;
    if (!isMode(m_pixels))
        throw unusableFormat();

    v4l2_streamparm rate{};
    rate.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    rate.parm.capture.timeperframe = {static_cast<std::uint32_t>(m_mode.interval), 10'000'000};
    // Ignore errors, because not every device lets the rate be changed.
    if (m_mode.interval > 0)
        m_node.request(VIDIOC_S_PARM, &rate);
}

void CaptureSource::startStream() {
    stop();
    setMode();
    m_stream.emplace(m_node);
    m_pictures.emplace(*m_stream, m_pixels, m_format);
}

void CaptureSource::start() try { startStream(); } catch (...) {
    // The USB bus may be too slow for uncompressed pictures, for example if two webcams share a hub.
    std::vector<CaptureMode> modes = captureModes(m_node);
    std::erase_if(modes, [](const CaptureMode& mode) { return !mode.source->isCompressed(); });
    const CaptureMode* const compressed =
        bestMode(modes, {m_mode.width, m_mode.height, m_mode.interval}, *m_format.type);
    if (m_mode.source->isCompressed() || !compressed)
        throw;
    const CaptureMode uncompressed = std::exchange(m_mode, *compressed);
    try {
        startStream();
    } catch (...) {
        m_mode = uncompressed;
    }
    if (!isStreaming())
        throw;
}

void CaptureSource::stop() {
    m_pictures.reset();
    m_stream.reset();
}

} // namespace DirectShow
