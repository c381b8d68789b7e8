#include "supplementary/devicedrivers/virtcam/virtual_camera.h"

#include "common/system/raise.h"
#include "supplementary/devicedrivers/virtcam/settings_dialog.h"

#include <cstring>
#include <filesystem>
#include <limits>
#include <vector>

namespace VirtualCamera {

namespace {

constexpr double usualRate = 30;

auto now() {
    return std::chrono::time_point_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now());
}

Problem settingsProblem(const std::string& text) {
    return {"Virtual camera interface settings: " + text};
}

FrameFormat frameFormat(const AviSource& file, const CameraConfig& config) {
    return {pixelFormatOf(config), std::uint32_t(file.width()), std::uint32_t(file.height())};
}

double rateOf(const AviSource* file, const CameraConfig& config) {
    if (!config.useFileRate && config.frameRate > 0)
        return config.frameRate;
    return file && file->rate() > 0 ? file->rate() : usualRate;
}

} // namespace

Camera::Source::Source(const std::string& path, const CameraConfig& config)
    : file(path), format(frameFormat(file, config)), writer(format), period(1000 / rateOf(&file, config)) {}

std::unique_ptr<Camera::Source> Camera::open(const CameraConfig& config) {
    if (!isPossible(pixelFormatOf(config)))
        throw settingsProblem("The bits of the channels don't fit into the bytes per pixel!");
    const std::string path = config.clip();
    if (path.empty())
        throw settingsProblem("No valid AVI file selected!");
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error) || std::filesystem::file_size(path, error) == 0)
        throw settingsProblem("Can't find AVI file \"" + path + "\"!");
    auto source = std::make_unique<Source>(path, config);
    if (source->format.size() > std::numeric_limits<std::uint32_t>::max())
        throw settingsProblem("The frames are too large with so many bytes per pixel!");
    return source;
}

Camera::Camera(const Host& host) : m_host(host), m_config(defaultConfig(host.programFolder())) {}

CameraConfig Camera::config() const {
    const std::lock_guard lock(m_mutex);
    return m_config;
}

void Camera::use(const CameraConfig& config, std::unique_ptr<Source> source) {
    // The old one is closed outside the lock.
    const std::lock_guard lock(m_mutex);
    m_config = config;
    m_source.swap(source);
    m_errorText.clear();
    m_nextBuffer = 0;
    m_latestTurn = now();
    m_stopped.notify_all();
}

void Camera::setConfig(const CameraConfig& config) {
    std::string told;
    try {
        use(config, open(config));
    } catch (const Problem& problem) {
        use(config, nullptr);
        told = problem.text;
        // The host hands over a stored configuration more than once.
        if (told != m_toldProblem)
            m_host.showProblem(problem);
    }
    m_toldProblem = told;
}

bool Camera::setUp(QWidget* parent) {
    if (hasScreen())
        return showDialog(parent, false);
    const CameraConfig defaults = config();
    try {
        use(defaults, open(defaults));
        return true;
    } catch (const Problem& problem) {
        m_host.showProblem(problem);
        return false;
    }
}

bool Camera::showDialog(QWidget* parent, bool readOnly) {
    if (!hasScreen())
        return false;
    SettingsDialog dialog(m_host, config(), readOnly || !m_host.allowsSourceChange(), parent);
    dialog.onAccept([&](const CameraConfig& changed) {
        try {
            use(changed, open(changed));
            saveDefaults(changed);
            return true;
        } catch (const Problem& problem) {
            m_host.showProblem(problem, &dialog);
        } catch (...) {
            m_host.showProblem({Common::currentExceptionText()}, &dialog);
        }
        return false;
    });
    return dialog.exec() == QDialog::Accepted;
}

// The format

FrameFormat Camera::format() const {
    return m_source ? m_source->format : FrameFormat{pixelFormatOf(m_config)};
}

void Camera::describe(StreamingDeviceInfo& info) {
    const std::lock_guard lock(m_mutex);
    m_describedFormat = format();
    m_describedFormat.describe(info);
}

bool Camera::hasNewFormat() const {
    const std::lock_guard lock(m_mutex);
    return m_describedFormat != format();
}

void Camera::tellNewFormat() {
    if (!hasNewFormat())
        return;
    std::vector<std::uint8_t> block(StreamingDeviceInfo::configSize);
    std::unique_lock lock(m_mutex);
    std::memcpy(block.data(), &m_config, sizeof m_config);
    const FrameFormat before = m_describedFormat;
    lock.unlock();
    const auto info = std::make_unique<StreamingDeviceInfo>();
    info->size = StreamingDeviceInfo::blockSize;
    // Before the host knows: it may prepare for the new frames at once.
    describe(*info);
    if (m_host.tellChange(block.data(), info.get()))
        return;
    lock.lock();
    m_describedFormat = before;
}

std::string Camera::errorText() const {
    const std::lock_guard lock(m_mutex);
    return m_errorText;
}

// Frames

void Camera::prepare() {
    const std::lock_guard lock(m_mutex);
    m_preparedFormat = m_describedFormat;
    m_isPrepared = true;
    m_isStopped = false;
}

void Camera::stop() {
    // First: it also ends the reading of a file, under the lock.
    m_isStopped = true;
    const std::lock_guard lock(m_mutex);
    m_stopped.notify_all();
}

int Camera::recordFrame(void* const* buffers, int& index) {
    std::unique_lock lock(m_mutex);
    if (m_source && !awaitTurn(lock))
        return DeviceDriver::stopped;
    if (buffers && writeNextPicture(buffers[m_nextBuffer])) {
        index = m_nextBuffer;
        m_nextBuffer = 1 - m_nextBuffer;
        return 1;
    }
    m_errorText = "Error occurred trying to acquire a frame";
    return skipTurn(lock) ? 0 : DeviceDriver::stopped;
}

/// Frames keep their distance from the moment when the file was opened: whoever comes late
/// gets frames at once until that is made up for.
bool Camera::awaitTurn(std::unique_lock<std::mutex>& lock) {
    const auto nextTurn = [this] {
        return std::chrono::time_point_cast<std::chrono::milliseconds>(m_latestTurn + m_source->period);
    };
    while (!m_isStopped && m_source && now() < nextTurn())
        m_stopped.wait_until(lock, nextTurn());
    if (m_isStopped)
        return false;
    if (m_source)
        m_latestTurn = nextTurn();
    return true;
}

/// There is nothing to deliver: the host asks again a period later.
bool Camera::skipTurn(std::unique_lock<std::mutex>& lock) {
    const Period period = m_source ? m_source->period : Period(1000 / rateOf(nullptr, m_config));
    const auto end = std::chrono::time_point_cast<std::chrono::milliseconds>(now() + period);
    m_stopped.wait_until(lock, end, [this] { return m_isStopped.load(); });
    return !m_isStopped;
}

bool Camera::writeNextPicture(void* buffer) {
    // A file that was chosen meanwhile may have larger pictures than the host expects.
    if (!m_source || !buffer || !m_isPrepared || m_preparedFormat != m_source->format)
        return false;
    AviSource& file = m_source->file;
    auto picture = file.next(m_isStopped);
    if (!picture && file.isAtEnd()) {
        file.rewind();
        picture = file.next(m_isStopped);
    }
    if (picture)
        m_source->writer.write(*picture, static_cast<std::uint8_t*>(buffer));
    return picture.has_value();
}

} // namespace VirtualCamera
