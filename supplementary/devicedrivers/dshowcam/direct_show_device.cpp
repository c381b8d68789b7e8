#include "supplementary/devicedrivers/dshowcam/direct_show_device.h"

#include "common/system/timestamp.h"
#include "supplementary/devicedrivers/common/screen.h"
#include "supplementary/devicedrivers/dshowcam/capture_pin_dialog.h"
#include "supplementary/devicedrivers/dshowcam/serial_text.h"
#include "supplementary/devicedrivers/dshowcam/settings_dialog.h"
#include "supplementary/devicedrivers/dshowcam/video_source_dialog.h"

#include <QApplication>
#include <QMessageBox>
#include <QScopeGuard>
#include <QTimer>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

namespace DirectShow {

using namespace std::chrono;
using DeviceDriver::canShowDialogs;
using DeviceDriver::Problem;

namespace {

/// Returns the index of the camera's device in `devices`, or nothing if it isn't connected.
std::optional<std::size_t> findDeviceIndex(const StoredConfig& config,
                                           const std::vector<CaptureDevice>& devices) {
    if (devices.empty())
        return {};
    if (!config.device.isKnown())
        return std::clamp<std::int64_t>(config.settings.deviceIndex, 0, std::int64_t(devices.size()) - 1);
    const auto found = std::find_if(devices.begin(), devices.end(), [&](const CaptureDevice& device) {
        return device.location == config.device || device.path == config.device.bus;
    });
    if (found == devices.end())
        return {};
    return found - devices.begin();
}

/// Explains why the camera's device isn't in `devices`, the list returned by `captureDevices`.
Problem missingDeviceProblem(const std::vector<CaptureDevice>& devices) {
    if (devices.empty())
        return {"No video capture devices could be found."};
    // The camera's device may be in the list, but the bus address of a forbidden device is unknown.
    if (devices.front().isForbidden)
        return {captureProblem(EACCES)};
    return {"The camera's device isn't connected. If it is in another socket now, select it again in the "
            "camera's settings."};
}

QMessageBox::StandardButton askAbout(const Problem& problem, const std::string& camera, QWidget* parent) {
    const std::string name = camera.empty() ? "" : camera + ": ";
    QMessageBox box(QMessageBox::Warning, "Settings not Valid",
                    QString::fromStdString(name + problem.text) +
                        "\n\nDevice settings are not valid.\n"
                        "Select Retry to change the device settings, "
                        "Ignore to try running with the specified settings (not recommended) "
                        "or Abort to cancel device creation.",
                    QMessageBox::Abort | QMessageBox::Retry | QMessageBox::Ignore, parent);
    box.setTextFormat(Qt::PlainText);
    return static_cast<QMessageBox::StandardButton>(box.exec());
}

/// Converts `time` to the system's clock. Compares the clocks each time, because the system's clock may be
/// set in the meantime.
std::uint64_t systemTime(VideoStream::Time time) {
    steady_clock::duration shortest = hours(1);
    std::int64_t ticks = 0;
    // The thread may be interrupted while reading the clocks, so use the fastest of several attempts.
    for (int i = 0; i < 3; ++i) {
        const auto before = steady_clock::now();
        const std::int64_t now = Common::Timestamp::now().ticks();
        const auto after = steady_clock::now();
        if (after - before >= shortest)
            continue;
        shortest = after - before;
        ticks = now - duration_cast<nanoseconds>(before - time).count() / 100;
    }
    return ticks;
}

} // namespace

/// Must exist while the main thread changes the source. Ends the acquisition thread's wait for a picture, and
/// keeps that thread away from the source.
struct DirectShowDevice::SourceChange : DeviceDriver::SourceLock::SourceChange {
    explicit SourceChange(DirectShowDevice& device)
        : DeviceDriver::SourceLock::SourceChange(device.m_sourceLock, [&] { device.m_wakeUp.set(); }) {
        device.m_wakeUp.reset();
        device.m_isSourceUnavailable = false;
    }
};

// The device and its settings

DirectShowDevice::DirectShowDevice(const DeviceDriver::Host& host) : Device(host) {}

StoredConfig DirectShowDevice::config() const {
    const std::lock_guard lock(m_mutex);
    return m_config;
}

void DirectShowDevice::getConfig(void* block) const {
    const StoredConfig current = config();
    std::memcpy(block, &current, sizeof current);
}

void DirectShowDevice::setConfig(const void* block) {
    const std::lock_guard lock(m_mutex);
    std::memcpy(&m_config, block, sizeof m_config);
}

int DirectShowDevice::flags() const {
    return config().settings.sendsText != 0;
}

/// Uses the latest settings, but with a device that no other camera uses.
void DirectShowDevice::setNewConfig() {
    StoredConfig config{latestConfig(), {}, {}};
    const std::vector<CaptureDevice> devices = captureDevices();
    const auto isFree = [](const CaptureDevice& device) {
        return !DeviceReservation::isReserved(device.location);
    };
    const auto free = std::find_if(devices.begin(), devices.end(), isFree);
    if (free == devices.end())
        throw Problem{"There are no cameras available to create a new device", "No Cameras Available"};
    if (!isFree(devices[*findDeviceIndex(config, devices)]))
        config.settings.deviceIndex = static_cast<std::int32_t>(free - devices.begin());
    setConfig(&config);
}

bool DirectShowDevice::open(const void* config, QWidget* parent) {
    const bool isNew = !config;
    if (isNew)
        setNewConfig();
    else
        setConfig(config);
    for (bool showsDialog = isNew;; showsDialog = true) {
        if (showsDialog && canShowDialogs() && !editSettings(parent, isNew) && isNew)
            return false;
        try {
            openSource();
            return true;
        } catch (...) {
            if (!canShowDialogs() && isNew)
                throw;
            if (!canShowDialogs()) {
                reportException(DeviceDriver::ReportStyle::LogMessage);
                return true;
            }
            const Problem problem = DeviceDriver::problemFromException();
            setError(problem.text);
            const auto answer = askAbout(problem, host().cameraName(), parent);
            if (answer != QMessageBox::Retry)
                return answer == QMessageBox::Ignore;
        }
    }
}

void DirectShowDevice::startSource() {
    m_source->start();
    m_converter.emplace(m_source->format());
    m_hasBegun = false;
}

/// Opens the device specified in the settings. The acquisition thread must not fetch pictures in the
/// meantime.
void DirectShowDevice::openSource() {
    m_source.reset();
    const std::vector<CaptureDevice> devices = captureDevices();
    StoredConfig changed = config();
    const auto index = findDeviceIndex(changed, devices);
    if (!index)
        throw missingDeviceProblem(devices);
    m_source = std::make_unique<CaptureSource>(devices[*index], changed);
    changed.device = devices[*index].location;
    changed.settings.deviceIndex = static_cast<std::int32_t>(*index);
    setConfig(&changed);
}

bool DirectShowDevice::editSettings(QWidget* parent, bool isNew) {
    StoredConfig before = config();
    const std::vector<CaptureDevice> devices = captureDevices();
    SettingsDialog dialog(host(), before.settings, parent);
    dialog.showDevices(devices, findDeviceIndex(before, devices),
                       m_source ? &m_source->device().location : nullptr);
    if (!isNew)
        dialog.showFrameSize(format());
    if (!isNew && m_source) {
        dialog.allowSourceDialogs([&] { configureSource(&dialog); },
                                  [&] {
                                      configurePin(&dialog);
                                      dialog.showFrameSize(format());
                                  });
    }
    if (isNew)
        dialog.proposePixelType();
    if (m_isRecorded)
        dialog.lockFormat();
    m_isDialogOpen = true;
    const bool isAccepted = dialog.exec() == QDialog::Accepted;
    m_isDialogOpen = false;
    // The buttons in the dialog may have changed other settings.
    StoredConfig after = config();
    if (isAccepted) {
        dialog.apply(after.settings);
        if (const auto chosen = dialog.chosenDevice()) {
            after.device = devices[*chosen].location;
            after.source = {};
        }
        setConfig(&after);
    }
    // Don't store the pixel type of a gray device, because the next camera may have colors.
    DirectShowConfig latest = after.settings;
    if (dialog.isDeviceGray())
        latest.pixelType = latestConfig().pixelType;
    saveLatestConfig(latest);
    return isAccepted;
}

int DirectShowDevice::showDialog(QWidget* parent, StreamingDeviceInfo& info) {
    if (!canShowDialogs())
        return 0;
    const StoredConfig before = config();
    const bool isAccepted = editSettings(parent, false);
    const StoredConfig after = config();
    // Ignore changes to the source's own settings: the host reads them anyway, and they don't require a
    // restart.
    const bool isChanged = std::memcmp(&before, &after, offsetof(StoredConfig, source)) != 0;
    if (isAccepted && !(after.device == before.device))
        change([this] { openSource(); });
    else if (isAccepted && m_source && after.settings.pixelType != before.settings.pixelType)
        change([&] { m_source->chooseMode(after.settings); });
    if (m_describedFormat != format() || isChanged)
        describe(info);
    return 0;
}

/// Runs `action` while the device isn't streaming. Afterwards, continues streaming if the new frames fit into
/// the host's buffers.
void DirectShowDevice::change(const std::function<void()>& action) {
    const SourceChange sourceChange(*this);
    const bool wasStreaming = m_source && m_source->isStreaming();
    if (m_source)
        m_source->stop();
    const auto goOn = qScopeGuard([&] {
        try {
            if (wasStreaming && m_source && m_source->format() == m_preparedFormat)
                startSource();
        } catch (...) {
            reportException(DeviceDriver::ReportStyle::LogMessage);
        }
    });
    action();
}

/// Tries to open the device again until it is available. This way, a cable that was loose for a moment
/// doesn't end a recording.
void DirectShowDevice::reconnect() {
    constexpr milliseconds retryDelay(1000);
    bool isBack = false;
    {
        const SourceChange sourceChange(*this);
        const bool isUsable =
            m_source && m_source->isStreaming() && m_source->isConnected() && m_source->hasMode();
        if (!m_preparedFormat || isUsable)
            return;
        try {
            // Wait until an open dialog is closed, because dialogs use the source.
            if (!m_isDialogOpen) {
                openSource();
                if (m_source->format() == m_preparedFormat)
                    startSource();
                isBack = true;
            }
        } catch (...) {
            // The device isn't connected yet, or another program is using it.
        }
    }
    if (isBack)
        notifyFormatChanged(); // it may be another model, or have another signal
    else
        QTimer::singleShot(retryDelay, &m_mainThread, [this] { reconnect(); });
}

void DirectShowDevice::configurePin(QWidget* parent) {
    CapturePinDialog dialog(captureModes(m_source->node()), m_source->mode(), *m_source->format().type,
                            parent);
    if (dialog.exec() != QDialog::Accepted)
        return;
    StoredConfig changed = config();
    const WantedMode chosen = dialog.chosenMode();
    changed.settings.width = static_cast<std::int32_t>(chosen.width);
    changed.settings.height = static_cast<std::int32_t>(chosen.height);
    changed.settings.interval = static_cast<std::int32_t>(chosen.interval);
    changed.settings.bitRate = -1;
    change([&] { m_source->chooseMode(changed.settings); });
    setConfig(&changed);
    notifyFormatChanged();
}

void DirectShowDevice::configureSource(QWidget* parent) {
    const auto changeSignal = [this](const std::function<int()>& request) {
        int error = 0;
        change([&] {
            error = request();
            m_source->chooseMode(config().settings);
        });
        notifyFormatChanged();
        if (error)
            throw Problem{captureProblem(error)};
    };
    SourceSettings settings = config().source;
    VideoSourceDialog dialog(host(), *m_source, settings,
                             m_isRecorded ? VideoSourceDialog::SignalChange() : changeSignal, parent);
    dialog.exec();
    StoredConfig changed = config();
    changed.source = settings;
    setConfig(&changed);
}

// The format

FrameFormat DirectShowDevice::format() const {
    if (m_source)
        return m_source->format();
    // The device isn't available. Return the format that it will probably have.
    const DirectShowConfig settings = config().settings;
    FrameFormat expected{.type = &pixelTypeAt(settings.pixelType)};
    if (settings.width > 0 && settings.height > 0) {
        expected.width = settings.width;
        expected.height = settings.height;
    }
    return expected;
}

void DirectShowDevice::describe(StreamingDeviceInfo& info) {
    m_describedFormat = format();
    m_describedFormat->describe(info);
}

void DirectShowDevice::notifyFormatChanged() {
    if (m_describedFormat == format())
        return;
    const auto before = m_describedFormat;
    const auto info = std::make_unique<StreamingDeviceInfo>();
    info->size = StreamingDeviceInfo::blockSize;
    // Do this before notifying the host, because the host may prepare for the new frames immediately.
    describe(*info);
    if (!host().notifyConfigChanged(config(), info.get()))
        m_describedFormat = before;
}

// Frames

void DirectShowDevice::prepareRecord(void* const*, bool liveOnly) try {
    const DirectShowConfig settings = config().settings;
    const bool sendsText = !liveOnly && settings.sendsText;
    {
        const SourceChange sourceChange(*this);
        try {
            if (!m_source || !m_source->isConnected())
                openSource();
            else if (!m_source->hasMode())
                m_source->chooseMode(settings);
        } catch (...) {
            // The text is for other equipment, so send it even if the camera isn't available.
            if (sendsText)
                sendText(settings);
            throw;
        }
        if (m_source->format() == m_describedFormat) {
            // Don't send the text before checking the format: if it has changed, the host prepares the camera
            // a second time, and the text would be sent twice.
            const bool hasSendingFailed = sendsText && !sendText(settings);
            if (hasSendingFailed)
                setError("Unable to open " +
                         std::string(settings.port, strnlen(settings.port, sizeof settings.port)));
            startSource();
            m_preparedFormat = m_describedFormat;
            m_nextBuffer = 0;
            // The recording starts regardless, so the host won't read the error text.
            if (hasSendingFailed)
                host().reportProblem({errorText()});
            return;
        }
    }
    notifyFormatChanged();
    throw Problem{"The device's pictures have another format now. They come in a moment."};
} catch (...) {
    showLater(DeviceDriver::problemFromException());
    throw;
}

void DirectShowDevice::endRecord() {
    const SourceChange sourceChange(*this);
    if (m_source)
        m_source->stop();
    m_preparedFormat.reset();
    m_isRecorded = false;
    m_missing.reportTotal();
}

void DirectShowDevice::stop() {
    m_wakeUp.set();
}

bool DirectShowDevice::canDeliver() const {
    return !m_isSourceUnavailable && m_source && m_source->isStreaming() &&
           m_source->format() == m_preparedFormat;
}

std::optional<DirectShowDevice::FilledBuffer> DirectShowDevice::recordFrame(void* const* buffers,
                                                                            bool liveOnly) {
    if (!m_sourceLock.tryBeginFetch([this] { return !isStopped() && canDeliver(); }))
        return {};
    const auto fetchGuard = qScopeGuard([this] { m_sourceLock.endFetch(); });
    m_isRecorded = !liveOnly;
    if (liveOnly)
        m_missing.reportTotal();
    try {
        const auto filled = fetch(config().settings, buffers);
        if (filled) {
            const std::lock_guard lock(m_mutex);
            m_shownProblem.clear();
        }
        return filled;
    } catch (...) {
        // If the video signal has changed, the format may have changed, too.
        m_isSourceUnavailable = !m_source->isConnected() || !m_source->hasMode();
        if (m_isSourceUnavailable)
            QMetaObject::invokeMethod(
                &m_mainThread, [this] { reconnect(); }, Qt::QueuedConnection);
        showLater(DeviceDriver::problemFromException());
        throw;
    }
}

std::optional<DirectShowDevice::FilledBuffer> DirectShowDevice::fetch(const DirectShowConfig& settings,
                                                                      void* const* buffers) {
    const auto end = steady_clock::now() + milliseconds(settings.timeout);
    PictureQueue& pictures = m_source->pictures();
    const FrameFormat& format = m_source->format();
    auto* const frame = static_cast<std::uint8_t*>(buffers[m_nextBuffer]);
    do {
        const auto next = pictures.next(end, m_wakeUp);
        if (!next)
            break;
        // Skip the first picture, because it can show the effects of starting the device.
        const bool isFirst = !std::exchange(m_hasBegun, true);
        const bool isConverted = !isFirst && next->picture &&
                                 m_converter->convert(*next->picture, settings.flipMode == FlipMode::Always,
                                                      frame, format.rowSize());
        pictures.releasePicture();
        if (m_isRecorded && !isFirst)
            m_missing.add(next->lostBefore + (isConverted ? 0 : 1));
        if (!isConverted ||
            (settings.discardsZeros && format.type->isUsual &&
             format.type->model != StreamingDeviceInfo::ColorRaw && isMostlyZero(frame, format)))
            continue;
        if (settings.restarts)
            pictures.restart();
        return FilledBuffer{.bufferIndex = std::exchange(m_nextBuffer, 1 - m_nextBuffer),
                            .timestamp = next->time ? systemTime(*next->time) : 0};
    } while (steady_clock::now() < end);

    if (isStopped() || steady_clock::now() < end)
        return {};
    throw Problem{m_hasBegun ? "Timeout waiting for a frame to be acquired."
                             : "An error occured while attempting to start the grab operation.\n"
                               "Reason: Timeout waiting for completion of first frame"};
}

/// Shows the problem in a message box if the user has enabled this. Doesn't repeat the same problem until
/// frames arrive again.
void DirectShowDevice::showLater(const Problem& problem) {
    {
        const std::lock_guard lock(m_mutex);
        if (!m_config.settings.showsErrors || std::exchange(m_shownProblem, problem.text) == problem.text)
            return;
    }
    if (!qobject_cast<QApplication*>(QCoreApplication::instance()))
        return;
    QMetaObject::invokeMethod(
        qApp,
        [problem] {
            auto* const box = new QMessageBox(QMessageBox::Critical, QString::fromStdString(problem.title),
                                              QString::fromStdString(problem.text), QMessageBox::Ok);
            box->setAttribute(Qt::WA_DeleteOnClose);
            box->setTextFormat(Qt::PlainText);
            // Don't block the windows, because the acquisition continues.
            box->setModal(false);
            box->show();
        },
        Qt::QueuedConnection);
}

} // namespace DirectShow
