/*
 * Runs the main-thread side of a camera: its creation, its state and the changes made to it.
 * Whether `device` exists decides if the camera works with a driver or counts as a review camera.
 * The operation handlers set single flags, which `updateState` combines into one `CameraState`,
 * while a timer calls `checkInput` every second to compare the driver's frame rate with the last
 * known one. The acquisition thread uses the same `Impl`, so the name is guarded by a mutex and
 * the frame skip is kept twice.
 */
#include "application/engine/cameras/camera.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_impl.h"
#include "application/engine/recording_info.h"
#include "application/engine/status_messages.h"

#include <algorithm>

namespace Ostrel {

// Construction

Camera::Camera(CameraKey key, const Settings& settings, int deviceIndex)
    : m_impl(new Impl(*this, key, settings, deviceIndex)) {
    // Errors are caught inside `openDevice`, so the compression filter is opened even if the
    // driver couldn't be loaded.
    m_impl->openDevice();
    if (!settings.CompressionFilterModule.isEmpty())
        m_impl->openCompression();
    // Without a device, the timer isn't connected, which lets `checkInput` use `device` without a
    // null check.
    if (!m_impl->device)
        return;
    connect(&m_impl->inputMonitor, &QTimer::timeout, this, [this] { m_impl->checkInput(); });
    m_impl->inputMonitor.start(1000);
}

Camera::Camera(const Lumetra::ExportFilter::CameraDataHandle& stream,
               const boost::shared_ptr<FileSink>& reader)
    : m_impl(new Impl(*this, reviewCameraKey(*stream), Settings(*stream), -1)) {
    m_impl->stream = stream;
    m_impl->reader = reader;
    if (!m_impl->settings.CompressionFilterModule.isEmpty())
        m_impl->openCompression();
}

// Defined here because `unique_ptr` needs the complete `Impl` to delete it, and the header only
// declares that type.
Camera::~Camera() = default;

Camera::Impl::Impl(Camera& camera, CameraKey key, const Settings& settings, int deviceIndex)
    : camera(camera), key(key), deviceIndex(deviceIndex), settings(settings), frameSkip(settings.FrameSkip) {}

// The `catch` covers the whole function. After a failure, `device` stays null, and `startError`
// holds the reason on one line, because `simplified` turns line breaks into spaces.
void Camera::Impl::openDevice() try {
    device = std::make_unique<StreamingDevice>(settings.Name, settings.DriverModule, nullptr, deviceIndex,
                                               settings.DriverModel, settings.DriverSettings.data(), false,
                                               &settings.DeviceInfo, key);
} catch (...) {
    const std::string reason =
        Common::text(Common::currentExceptionText(), " Correct the problem and relaunch Ostrel.");
    startError = QString::fromStdString("Failed to load the driver: " + reason).simplified();
    showMessage(Common::Log::Error, "Failed to load driver for camera: " + reason);
}

// Properties

CameraKey Camera::key() const {
    return m_impl->key;
}

int Camera::deviceIndex() const {
    return m_impl->deviceIndex;
}

QString Camera::name() const {
    const std::lock_guard lock(m_impl->nameMutex);
    return m_impl->settings.Name;
}

Camera::Settings Camera::settings() const {
    return m_impl->settings;
}

QString Camera::driverModel() const {
    return m_impl->settings.DriverModel;
}

QString Camera::driverModule() const {
    return m_impl->settings.DriverModule;
}

QString Camera::driverDescription() const {
    return QStringLiteral("%1 (%2)").arg(Application::driverName(driverModule()), driverModule());
}

bool Camera::isReviewCamera() const {
    return !m_impl->device;
}

bool Camera::isSelected() const {
    return m_impl->isSelected;
}

int Camera::maxDisplayFrameRate() const {
    return static_cast<int>(m_impl->settings.MaxDisplayFrameRate);
}

int Camera::frameSkip() const {
    return m_impl->settings.FrameSkip;
}

// Frame rate and state

Camera::Status Camera::status() const {
    // `frameRate` is the value stored by `checkInput`, so a camera counts as detected only after a
    // check has seen frames.
    return m_impl->frameRate != 0 && m_impl->startError.isEmpty() ? Status::Detected : Status::NotDetected;
}

QString Camera::statusText() const {
    return status() == Status::Detected ? QString() : QStringLiteral("Camera not detected.");
}

bool Camera::deliversNoFrames() const {
    return m_impl->deliversNoFrames;
}

bool Camera::isOmittedByFormat() const {
    return m_impl->isRecording && m_impl->omittingFormatCount > 0;
}

QString Camera::startError() const {
    return m_impl->startError;
}

double Camera::frameRate(bool reported) const {
    return reported ? m_impl->frameRate : m_impl->measuredFrameRate();
}

// Skipped frames don't count: with 30 frames per second from the driver and a `FrameSkip` of 2,
// one frame in three is kept, and the result is 30 / 3 = 10. A negative skip counts as 0. So does
// any skip while `cannotSkip` is set, because `isSkipped` then drops nothing.
double Camera::Impl::measuredFrameRate() const {
    const int skip = cannotSkip ? 0 : std::max(0, settings.FrameSkip);
    return device ? device->measuredFrameRate(nullptr) / (skip + 1) : 0;
}

void Camera::Impl::checkInput() {
    const double rate = measuredFrameRate();
    // If the camera delivered no frames before its driver was armed again, it stays in that state until
    // frames arrive.
    const bool sendsNothing =
        device->deliversNoFrames() || !startError.isEmpty() || (deliversNoFrames && rate == 0);
    if (rate != frameRate || sendsNothing != deliversNoFrames) {
        frameRate = rate;
        deliversNoFrames = sendsNothing;
        emit camera.sigStatusChanged(camera.status(), camera.statusText(), rate != 0, rate);
    }
    // Called even if nothing has changed above, because a recording may have started or begun to
    // stop since the last check.
    reportOutageIfChanged();
}

void Camera::Impl::reportOutageIfChanged() {
    const bool isRecorded = isRecording && !isStoppingRecord;
    const bool hasOutage = isRecorded && deliversNoFrames;
    // `exchange` stores the new state and returns the old one, so a message needs a change: an
    // outage warns once, later checks find true again and return, and the first check with frames
    // says that they are back. When the recording ends, the flag is cleared without a message.
    if (std::exchange(isOutageReported, hasOutage) == hasOutage || !isRecorded)
        return;
    // This is a warning and not an error, because the camera may just be waiting for its trigger. If the
    // driver has already reported why no frames arrive, don't add anything.
    if (!deliversNoFrames || !device->hasReportedError())
        showMessage(Common::Log::Warning,
                    Common::text("Camera ", camera.name().toStdString(),
                                 deliversNoFrames ? " is being recorded, but sends no frames."
                                                  : " sends frames again."));
}

CameraState Camera::state() const {
    return m_impl->state;
}

void Camera::Impl::updateState() {
    const CameraState now(isLive, isRecording, isPaused, isReviewing, isExporting);
    if (now == state)
        return;
    state = now;
    emit camera.sigStateChanged(state);
}

void Camera::onStartOperation(Operation operation, CameraKey camera) {
    if (camera != key())
        return;
    if (operation == Operation::Live || operation == Operation::Record)
        m_impl->readDropLog();
    if (operation == Operation::Live)
        m_impl->isLive = true;
    if (operation == Operation::Record) {
        // If this recording replaces a running one, report the losses of that one first.
        m_impl->reportTotalLoss();
        // This also forgets the time of the last message, so the first loss in the new recording
        // can be reported at once.
        m_impl->resetDrops();
        m_impl->isStoppingRecord = false;
        m_impl->isRecording = true;
        // Report an outage again, because the start of a recording clears the status line.
        m_impl->isOutageReported = false;
        // `CameraState` doesn't contain the omission. The signal is sent with an unchanged state
        // to tell receivers that `isOmittedByFormat` has a new result.
        if (std::exchange(m_impl->omittingFormatCount, 0) > 0)
            emit sigStateChanged(m_impl->state);
        // Frames may not have been requested from the camera until now. Restart the timer to give the camera
        // a full second.
        if (m_impl->device) {
            m_impl->device->clearReportedError();
            m_impl->inputMonitor.start();
        }
    }
    // Each start overwrites both flags, so starting live view or a recording also ends reviewing
    // and exporting. `isLive` and `isRecording` stay set until their own stop arrives.
    m_impl->isReviewing = operation == Operation::Review;
    m_impl->isExporting = operation == Operation::Export;
    m_impl->updateState();
}

void Camera::onStopOperation(Operation operation, CameraKey camera) {
    // Ignore the end of a recording without this camera. Otherwise, the first frame of the camera's next
    // recording would still count as a live frame, and the second one would be number 0 again.
    if (operation == Operation::StoppingRecord && (camera == 0 || camera == key()) && m_impl->isRecording) {
        // The total must be reported here, while `isRecording` is still true, because
        // `reportTotalLoss` shows nothing otherwise. `isStoppingRecord` keeps
        // `reportOutageIfChanged` quiet while the recording winds down.
        m_impl->isStoppingRecord = true;
        m_impl->reportTotalLoss();
    }
    if (camera != key())
        return;
    if (operation == Operation::Live)
        m_impl->isLive = false;
    // `isPaused` is cleared too, so that the next recording doesn't begin as paused.
    if (operation == Operation::Record)
        m_impl->isPaused = m_impl->isRecording = m_impl->isArmedForRecording = m_impl->isStoppingRecord =
            false;
    if (operation == Operation::Review)
        m_impl->isReviewing = false;
    if (operation == Operation::Export)
        m_impl->isExporting = false;
    m_impl->updateState();
}

void Camera::onPauseRecord(CameraKey camera, bool paused) {
    if (camera != key())
        return;
    m_impl->isPaused = paused;
    m_impl->updateState();
}

// Changes

void Camera::setName(const QString& name) {
    if (name == m_impl->settings.Name)
        return;
    {
        // Other threads may be copying the name in `name` at this moment. The check above needs no
        // lock, because only the main thread writes it.
        const std::lock_guard lock(m_impl->nameMutex);
        m_impl->settings.Name = name;
    }
    if (m_impl->device)
        m_impl->device->setCameraName(name);
    m_impl->emitChanged();
}

void Camera::setMaxDisplayFrameRate(int framesPerSecond) {
    m_impl->settings.MaxDisplayFrameRate = static_cast<std::uint32_t>(framesPerSecond);
    emit sigLiveSettingsChanged();
}

void Camera::setFrameSkip(int frames) {
    // Change both together: `measuredFrameRate` divides by the value in `settings`, while the
    // acquisition thread skips frames by the other one.
    m_impl->settings.FrameSkip = frames;
    m_impl->frameSkip = frames;
    m_impl->emitChanged();
}

void Camera::onOmittedByFormat(bool isOmitted) {
    // This is a count, because several formats may be affected: if two drop out and one recovers,
    // it goes from 2 to 1, and the camera still counts as omitted.
    m_impl->omittingFormatCount += isOmitted ? 1 : -1;
    emit sigStateChanged(m_impl->state);
}

void Camera::setSelected(bool selected) {
    if (selected == m_impl->isSelected)
        return;
    m_impl->isSelected = selected;
    emit sigSelectionChanged(selected);
}

void Camera::configureDriver() {
    if (!m_impl->device)
        return;
    // Held until the function returns, so that the new configuration is stored before the
    // acquisition can resume.
    const std::shared_ptr<void> suspension = CameraServices::instance().suspendAcquisition(key());
    m_impl->device->showDialog();
    updateDriverSettings();
}

void Camera::updateDriverSettings() {
    if (!m_impl->device)
        return;
    m_impl->compression.setDeviceInfo(m_impl->device->info());
    const Common::BufferHandle config = m_impl->device->config();
    if (!config)
        return;
    Settings::Block& stored = m_impl->settings.DriverSettings;
    auto& copy = m_impl->settings.DeviceInfo.hostConfigCopy;
    const std::uint8_t* const current = config->getData();
    // The configuration is kept in two places. A difference in either one renews both.
    if (std::equal(stored.begin(), stored.end(), current) &&
        std::equal(std::begin(copy), std::end(copy), current))
        return;
    std::copy_n(current, stored.size(), stored.begin());
    std::copy_n(current, std::size(copy), copy);
    m_impl->emitChanged();
}

QWidget* Camera::embedDialog(bool force) {
    // `QWidget` is an incomplete type here. Its `QObject` part comes first, so the pointers can be
    // reinterpreted.
    if (m_impl->device && (force || !m_impl->embeddedDialog))
        m_impl->embeddedDialog = reinterpret_cast<QObject*>(m_impl->device->embedDialog(force));
    return reinterpret_cast<QWidget*>(m_impl->embeddedDialog.data());
}

void Camera::recreateEmbedDialog() {
    emit sigEmbedDialogRecreate();
}

int Camera::generalControl(int request, const std::array<DeviceDriver::Argument, 8>& arguments) {
    return m_impl->device ? m_impl->device->generalControl(request, arguments) : 0;
}

} // namespace Ostrel
