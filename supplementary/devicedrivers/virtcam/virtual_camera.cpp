#include "supplementary/devicedrivers/virtcam/virtual_camera.h"

#include "supplementary/devicedrivers/common/screen.h"
#include "supplementary/devicedrivers/virtcam/settings_dialog.h"

#include <cstring>
#include <filesystem>
#include <limits>

namespace VirtualCamera {

namespace {

using DeviceDriver::Problem;

enum DialogResult : int { Accepted = 1, Canceled = -2 };

constexpr double defaultRate = 30;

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
    return file && file->rate() > 0 ? file->rate() : defaultRate;
}

} // namespace

Camera::Source::Source(const std::string& path, const CameraConfig& config)
    : file(path), format(frameFormat(file, config)), writer(format), period(1000 / rateOf(&file, config)) {}

std::unique_ptr<Camera::Source> Camera::open(const CameraConfig& config) {
    if (!isPossible(pixelFormatOf(config)))
        throw settingsProblem("The bits of the channels don't fit the bytes per pixel!");
    const std::string path = config.clip();
    if (path.empty())
        throw settingsProblem("No valid AVI file selected!");
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error) || std::filesystem::file_size(path, error) == 0)
        throw settingsProblem("Can't find AVI file \"" + path +
                              "\"! Choose another one on the camera's tab \"Driver\".");
    auto source = std::make_unique<Source>(path, config);
    if (source->format.size() > std::numeric_limits<std::uint32_t>::max())
        throw settingsProblem("The frames are too large with so many bytes per pixel!");
    return source;
}

Camera::Camera(const DeviceDriver::Host& host)
    : Device(host), m_config(defaultConfig(host.programFolder())) {}

CameraConfig Camera::config() const {
    const std::lock_guard lock(m_mutex);
    return m_config;
}

void Camera::use(const CameraConfig& config, std::shared_ptr<Source> source) {
    // After the swap, the parameter `source` holds the previous file. It is closed after the lock is
    // released.
    const std::lock_guard lock(m_mutex);
    m_config = config;
    m_source.swap(source);
    m_nextBuffer = 0;
    m_lastFrameTime = now();
    m_changed.notify_all();
}

void Camera::getConfig(void* block) const {
    const CameraConfig current = config();
    std::memcpy(block, &current, sizeof current);
}

void Camera::setConfig(const void* block) {
    CameraConfig config;
    std::memcpy(&config, block, sizeof config);
    findOwnClip(config, host().programFolder());
    std::unique_ptr<Source> source;
    try {
        source = open(config);
    } catch (...) {
        // `prepareRecord` will report the error when frames are needed. Don't report it twice.
    }
    use(config, std::move(source));
    notifyFormatChanged();
}

bool Camera::setUp(QWidget* parent) {
    if (DeviceDriver::canShowDialogs())
        return runSettingsDialog(parent, false);
    use(config(), open(config()));
    return true;
}

bool Camera::runSettingsDialog(QWidget* parent, bool readOnly) {
    // Without a screen, the user can't accept the settings.
    if (!DeviceDriver::canShowDialogs())
        return false;
    SettingsDialog dialog(host(), config(), readOnly || !host().allowsSourceChange(), parent);
    dialog.onAccept([&](const CameraConfig& changed) {
        try {
            use(changed, open(changed));
            saveDefaults(changed);
            return true;
        } catch (...) {
            host().showProblem(DeviceDriver::problemFromException(), &dialog);
            return false;
        }
    });
    return dialog.exec() == QDialog::Accepted;
}

int Camera::showDialog(QWidget* parent, StreamingDeviceInfo& info) {
    const CameraConfig before = config();
    if (!runSettingsDialog(parent, false))
        return Canceled;
    const CameraConfig after = config();
    if (hasNewFormat() || std::memcmp(&before, &after, sizeof before) != 0)
        describe(info);
    return Accepted;
}

int Camera::showSceneSettingsDialog(QWidget* parent) {
    return runSettingsDialog(parent, true) ? Accepted : Canceled;
}

// The format

FrameFormat Camera::format() const {
    return m_source ? m_source->format : FrameFormat{pixelFormatOf(m_config)};
}

void Camera::describe(StreamingDeviceInfo& info) {
    const std::lock_guard lock(m_mutex);
    m_describedFormat = format();
    m_describedFormat->describe(info);
}

/// Returns true if the format differs from the one last described to the host.
bool Camera::hasNewFormat() const {
    const std::lock_guard lock(m_mutex);
    return m_describedFormat && m_describedFormat != format();
}

bool Camera::hasSource() const {
    const std::lock_guard lock(m_mutex);
    return m_source != nullptr;
}

void Camera::notifyFormatChanged() {
    if (!hasNewFormat())
        return;
    std::unique_lock lock(m_mutex);
    const FrameFormat before = *m_describedFormat;
    lock.unlock();
    const auto info = std::make_unique<StreamingDeviceInfo>();
    info->size = StreamingDeviceInfo::blockSize;
    // Do this before notifying the host, because the host may prepare for the new frames immediately.
    describe(*info);
    if (host().notifyConfigChanged(config(), info.get()))
        return;
    lock.lock();
    m_describedFormat = before;
}

// Frames

void Camera::prepareRecord(void* const*, bool) {
    if (!hasSource()) {
        // Try to open the file again. If that fails, `open` throws the reason.
        const CameraConfig current = config();
        use(current, open(current));
        if (hasNewFormat()) {
            notifyFormatChanged();
            throw settingsProblem("The AVI file is back. Its pictures come in a moment.");
        }
    }
    const std::lock_guard lock(m_mutex);
    m_preparedFormat = m_describedFormat;
    // Don't catch up on the frames since the last recording.
    m_lastFrameTime = now();
}

void Camera::stop() {
    const std::lock_guard lock(m_mutex);
    m_changed.notify_all();
}

std::optional<Camera::FilledBuffer> Camera::recordFrame(void* const* buffers, bool) {
    std::unique_lock lock(m_mutex);
    waitForFrameTime(lock);
    if (isStopped())
        return {};
    const int buffer = m_nextBuffer;
    if (buffers && writeNextPicture(lock, buffers[buffer])) {
        m_nextBuffer = 1 - buffer;
        return FilledBuffer{buffer};
    }
    setError("Error occurred trying to acquire a frame");
    waitForPeriod(lock);
    return {};
}

/// Waits until the next frame is due. Frames are due at regular intervals from the moment the camera was
/// prepared, so a host that was delayed gets frames immediately until it has caught up.
void Camera::waitForFrameTime(std::unique_lock<std::mutex>& lock) {
    const auto nextFrameTime = [this] {
        return std::chrono::time_point_cast<std::chrono::milliseconds>(m_lastFrameTime + m_source->period);
    };
    while (!isStopped() && m_source && now() < nextFrameTime())
        m_changed.wait_until(lock, nextFrameTime());
    if (!isStopped() && m_source)
        m_lastFrameTime = nextFrameTime();
}

/// Waits for one frame period, because there is no frame to deliver. The host tries again afterwards.
void Camera::waitForPeriod(std::unique_lock<std::mutex>& lock) {
    const Period period = m_source ? m_source->period : Period(1000 / rateOf(nullptr, m_config));
    const auto end = std::chrono::time_point_cast<std::chrono::milliseconds>(now() + period);
    m_changed.wait_until(lock, end, [this] { return isStopped().load(); });
}

bool Camera::writeNextPicture(std::unique_lock<std::mutex>& lock, void* buffer) {
    // If the user has selected another file, its pictures may be larger than the host's buffers.
    if (!m_source || !buffer || m_preparedFormat != m_source->format)
        return false;
    const std::shared_ptr<Source> source = m_source;
    lock.unlock();
    AviSource& file = source->file;
    auto picture = file.next(isStopped());
    if (!picture && file.isAtEnd()) {
        file.rewind();
        picture = file.next(isStopped());
    }
    if (picture)
        source->writer.write(*picture, static_cast<std::uint8_t*>(buffer));
    lock.lock();
    return picture.has_value();
}

} // namespace VirtualCamera
