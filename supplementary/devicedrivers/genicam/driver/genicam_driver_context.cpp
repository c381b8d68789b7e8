/*
 * Connects one camera to the host: it restores or asks for the configuration, tracks the
 * connection and the picture format, and passes frames on. open() sets m_isOpen, without which no
 * camera counts as missing. refreshCameraState() queries the camera and updates m_lastState and
 * m_format, while cameraState() only checks the last result against the manager. Before a
 * recording, arm() runs checkFormat() and checkReadiness() and then prepares the manager. Frames
 * are fetched through takeFromStream(); stop() wakes a thread that waits there, and endRecord()
 * ends the acquisition.
 */
#include "supplementary/devicedrivers/genicam/driver/genicam_driver_context.h"

#include "supplementary/devicedrivers/common/screen.h"
#include "supplementary/devicedrivers/genicam/driver/camera_uptime.h"
#include "supplementary/devicedrivers/genicam/driver/exposure.h"
#include "supplementary/devicedrivers/genicam/driver/legacy_conversion.h"
#include "supplementary/devicedrivers/genicam/driver/settings_file.h"
#include "supplementary/devicedrivers/genicam/driver/usb_setup.h"
#include "supplementary/devicedrivers/genicam/genicam_rivora_dialog.h"

#include <QApplication>
#include <QScopedValueRollback>

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <utility>

using DeviceDriver::Problem;

namespace {

// Stands in until a camera has reported its own format: 640 x 480 pixels of 8 bits, which take
// 307200 bytes.
constexpr FrameFormat defaultFormat{{0x01080001, Common::VideoFormat::Monochrome, 8}, 640, 480};

/// Returns nothing if the program doesn't support the format of the camera's pictures.
std::optional<FrameFormat> formatOf(const GenicamCamera& camera) {
    constexpr auto maxSize = std::numeric_limits<std::int32_t>::max();
    // Zero, negative and oversized values are replaced, so a reported width of 0 becomes 640.
    const auto orDefault = [](std::int64_t value, std::uint32_t usual) {
        return value > 0 && value <= maxSize ? std::uint32_t(value) : usual;
    };
    const std::uint32_t width = orDefault(camera.width(), defaultFormat.width);
    const std::uint32_t height = orDefault(camera.height(), defaultFormat.height);
    const GenicamPixelFormat* const pixels = findPixelFormat(camera.pixelFormat());
    const FrameFormat format{pixels ? *pixels : defaultFormat.pixels, width, height};
    // An unknown pixel format gives no result, although the default pixels were used to complete
    // `format`. The size limit lets prepareRecord() pass the size as an int.
    return pixels && format.size() <= maxSize ? std::optional(format) : std::nullopt;
}

} // namespace

// Members are initialized in the order of their declaration, and the factory already receives this
// object as its CameraServices. The settings, the device number and the configuration must
// therefore stay declared before m_manager; m_optionsWidget doesn't exist yet at that point. The
// callbacks of m_search capture `this` instead of the manager, because checkForNewCameras() may
// replace the manager.
GenicamDriverContext::GenicamDriverContext(const DeviceDriver::Host& host, MakeManager makeManager)
    : Device(host),
      m_makeManager(std::move(makeManager)),
      m_settings(readGenicamSettings()),
      m_streamingDeviceId(host.cameraNumber()),
      m_format(defaultFormat),
      m_manager(m_makeManager(*this)),
      m_search({.missingCamera = [this] { return missingCamera(); },
                .findCamera =
                    [this](const QString& identifier) {
                        return m_manager->deviceList(nullptr, {.wanted = identifier}).contains(identifier);
                    },
                .connectCamera =
                    [this] {
                        // Stays false if connecting throws, so the search gets the same answer as
                        // for a camera that didn't connect.
                        bool isConnected = false;
                        callGuarded([&] { isConnected = connectMissingCamera(); });
                        return isConnected;
                    }}) {}

GenicamDriverContext::~GenicamDriverContext() noexcept(false) {
    releaseCamera();
}

// Clears m_isOpen first, so that missingCamera() no longer names a camera, and stops the search
// before disconnecting, so that it can't connect the camera again. The QPointer is null after the
// deletion, so a second call from the base destructor doesn't delete the widget twice.
void GenicamDriverContext::releaseCamera() {
    m_isOpen = false;
    m_search.stop();
    delete m_optionsWidget;
    if (m_manager->currentCamera())
        m_manager->connectCamera({}, nullptr);
}

// Without a stored configuration, the user must choose a camera, and canceling makes this return
// false. With one, a camera that can't be found doesn't prevent opening: the device opens with the
// last known format, and the search looks for the camera.
bool GenicamDriverContext::open(const DeviceDriver::OpenParameters& parameters) {
    m_isNew = !parameters.config;
    if (m_isNew) {
        if (!checkForNewCameras() || !chooseCamera())
            return false;
    } else {
        restoreConfig(parameters.config);
        connectConfiguredCamera();
        loadStartupUserSet();
    }

    // Must follow the connection and the start-up user set, because both can change the format
    // that is described to the host.
    const CameraState camera = refreshCameraState();
    m_format.describe(parameters.info);
    if (camera.isUnusable())
        reportUnusableFormat();
    else if (!camera.isConnected && isCameraChosen())
        reportMissingCamera(Error);
    if (camera.format && m_isNew && host().needsConversionEntries())
        describeLegacyConversion(m_format, host().programFolder(), parameters);

    m_isNew = false;
    m_isOpen = true;
    // Needs m_isOpen, because missingCamera() returns an empty string before that. A camera that
    // is already missing counts as reported, so reportConnectionLoss() stays silent, but
    // connectMissingCamera() still announces its return.
    m_hasReportedConnectionLoss = !missingCamera().isEmpty();
    // The queued connection runs the handler in the thread of m_mainThread, whichever thread emits
    // the signal. This matters because reportConnectionLoss() uses members that are reserved for
    // the main thread.
    QObject::connect(
        m_manager.get(), &GenicamCameraManager::sigCameraDisconnected, &m_mainThread,
        [this] { reportConnectionLoss(); }, Qt::QueuedConnection);
    m_search.start();
    return true;
}

// The configuration

void GenicamDriverContext::getConfig(void* block) const {
    std::memcpy(block, &m_config, sizeof m_config);
}

/// The settings take effect when the camera is connected again.
void GenicamDriverContext::setConfig(const void* block) {
    constexpr std::uint64_t firstRevision = 1;
    // The block must hold at least sizeof m_config bytes.
    std::memcpy(&m_config, block, sizeof m_config);
    // Blocks of the first and the current revision keep their stored transfer limit. For other
    // revisions, the limit is switched off and gets the default of U3VConfig. This must precede
    // the assignment of the current revision below, which hides the stored one.
    if (m_config.revision != firstRevision && m_config.revision != GenicamConfigBlock::currentRevision) {
        m_config.usb3.maxQueuedTransfersEnabled = 0;
        m_config.usb3.maxQueuedTransfers = U3VConfig().maxQueuedTransfers;
    }
    m_config.revision = GenicamConfigBlock::currentRevision;
    // Make sure that all strings are terminated, regardless of what was stored.
    const auto end = [](auto& text) { text[std::size(text) - 1] = 0; };
    end(m_config.cameraIdentifier);
    end(m_config.displayName);
    end(m_config.gige.forceIpAddress);
    end(m_config.gige.forceIpSubnet);
    end(m_config.gige.multicastAddress);
}

// Refreshes m_format itself, so callers needn't do it first. Returns false without telling the
// host anything new if the camera is connected but its format can't be used.
bool GenicamDriverContext::notifyConfigChanged(bool renewWidget) {
    if (refreshCameraState().isUnusable()) {
        reportUnusableFormat();
        return false;
    }
    // While the device is being opened or its dialog is shown, the host requests this information itself.
    if (m_isOpen && !m_isDialogShown) {
        const auto info = std::make_unique<StreamingDeviceInfo>();
        m_format.describe(*info);
        // getConfig() writes sizeof m_config bytes, so the block must not be smaller than that.
        // The remaining bytes stay zero.
        std::array<std::uint8_t, StreamingDeviceInfo::configSize> block{};
        getConfig(block.data());
        host().notifyConfigChanged(block, info.get(), renewWidget);
    }
    return true;
}

// The camera

GenicamDriverContext::CameraState GenicamDriverContext::cameraState() const {
    // The manager may have lost the camera since the last query. The result then has no format and
    // carries the manager's reason, while m_lastState stays as it was.
    if (m_lastState.isConnected && !(m_manager->currentCamera() && m_manager->canStartStreaming()))
        return {.reason = m_manager->connectError()};
    return m_lastState;
}

GenicamDriverContext::CameraState GenicamDriverContext::refreshCameraState() {
    const GenicamCameraHandle camera = m_manager->currentCamera();
    try {
        m_lastState = camera ? CameraState{.isConnected = true, .format = formatOf(*camera)}
                             : CameraState{.reason = m_manager->connectError()};
        // Reached only if formatOf() hasn't thrown, so the time stands for a real answer. A format
        // that the program can't use counts as an answer too.
        if (camera)
            m_lastResponse = std::chrono::steady_clock::now();
        // Keeps the previous format if the camera is missing or its format is unusable, so
        // m_format still holds what the host knows.
        m_format = m_lastState.format.value_or(m_format);
    } catch (const std::exception& problem) {
        // The camera may only just have started to respond. The search continues until it can report its
        // format.
        m_lastState = {.reason = problem.what()};
        // Must follow the assignment, because missingCamera() looks at m_lastState through
        // cameraState().
        reportConnectionLoss();
    }
    return cameraState();
}

void GenicamDriverContext::connectConfiguredCamera() {
    const QString identifier = m_config.cameraIdentifier;
    logVerbose("Connecting Configured Camera");
    // The program is waiting for this. The search for missing cameras will find those that are slow to reply.
    const QStringList cameras =
        m_manager->deviceList(nullptr, {.wanted = identifier, .skipsSlowCameras = true});
    logVerbose("Passed discover: Connecting Configured Camera");
    // A camera that isn't in the list is left to the search, and the manager only gets its stored
    // name. An empty identifier skips this check.
    if (!identifier.isEmpty() && !cameras.contains(identifier)) {
        logVerbose("Couldn't find camera in device list: Connecting Configured Camera");
        m_manager->displayName(m_config.displayName);
        return;
    }
    logVerbose("About to create camera: Connecting Configured Camera with identifier: " + identifier);
    m_manager->connectCamera(identifier, nullptr);
    logVerbose("Passed creating camera: Connecting Configured Camera");
}

// Does nothing if the configured set is -1. The selector must be set before the command is
// executed, because it determines which set is loaded. A failure is only logged, so the caller
// carries on with the connected camera.
void GenicamDriverContext::loadStartupUserSet() {
    const GenicamCameraHandle camera = m_manager->currentCamera();
    if (m_config.startupUserSet == -1 || !camera || !camera->nodeMap())
        return;
    try {
        const GenApi::CEnumerationPtr selector = camera->nodeMap()->GetNode("UserSetSelector");
        const GenApi::CCommandPtr load = camera->nodeMap()->GetNode("UserSetLoad");
        if (selector)
            camera->setEnumerationIntValue(selector, m_config.startupUserSet);
        if (selector && load)
            camera->executeCommand(load);
        // All features may have changed.
        camera->nodeMap()->InvalidateNodes();
    } catch (const std::exception&) {
        logToHost(Warning, "Failed to load user set", "Unable to load the selected startup user set.");
    }
}

QStringList GenicamDriverContext::findCameras() const {
    const QStringList quick = m_manager->deviceList(nullptr, {.skipsSlowCameras = true});
    return quick.isEmpty() ? m_manager->deviceList() : quick;
}

bool GenicamDriverContext::checkForNewCameras() {
    QStringList cameras = findCameras();
    const auto isInUse = [this](const QString& camera) { return m_manager->isInUse(camera); };
    // all_of is true for an empty list, so the setup is offered both when there are no cameras and
    // when all of them are in use. If the user declines, cameras in use can still be offered for
    // selection; only an empty list ends the creation.
    if (m_manager->isUsb3Vision() && std::all_of(cameras.begin(), cameras.end(), isInUse)) {
        const UsbSetup setup = offerUsbSetup();
        if (setup == UsbSetup::Declined && cameras.isEmpty())
            return false;
        if (setup == UsbSetup::Done) {
            // Replacing the manager works here because open() connects the disconnection signal
            // later, and thus to the new manager.
            m_manager = m_makeManager(*this);
            cameras = findCameras();
        }
    }
    if (cameras.isEmpty())
        throw Problem{"There are no cameras available to create a new device. No cameras plugged in or "
                      "detected.\n\nPlease try to install the necessary drivers and try again.",
                      "No Cameras Available"};
    return true;
}

bool GenicamDriverContext::chooseCamera() {
    // Without a screen, the user can't choose a camera.
    if (!DeviceDriver::canShowDialogs())
        return false;
    // The configuration can change while the dialog is shown. This copy lets a cancellation undo
    // that.
    const GenicamConfigBlock before = m_config;
    // While this is set, missingCamera() names no camera and notifyConfigChanged() doesn't call
    // the host. The rollback also takes place if an exception leaves the function.
    const QScopedValueRollback shown(m_isDialogShown, true);
    GenicamRivoraDialog dialog(QApplication::activeWindow(), m_manager, m_isNew, m_isArmed);
    // The dialog's page replaces an embedded one only while the dialog runs. If the embedded page
    // is deleted in the meantime, the QPointer becomes null, so no dangling pointer is put back.
    const QPointer<GenICamOptionsWidget> page = std::exchange(m_optionsWidget, dialog.optionsWidget());
    m_manager->settingsDialogCreated(true);
    const bool isAccepted = dialog.exec() == QDialog::Accepted;
    m_optionsWidget = page;
    // Canceling without changes leaves the connection alone. For a new device there is nothing to
    // restore, because open() gives up.
    if (!isAccepted && !m_isNew && std::memcmp(&before, &m_config, sizeof before) != 0) {
        m_config = before;
        m_manager->connectCamera(m_config.cameraIdentifier, nullptr);
    }
    if (!isAccepted || !m_isNew)
        return isAccepted;
    m_hasReportedConnectionLoss = false;
    // If the camera isn't connected yet, it is searched for.
    setConfigText(m_config.cameraIdentifier, dialog.optionsWidget()->selectedCamera().toStdString());
    return true;
}

// Describes the format even after a cancellation, because undoing the changes may have connected
// the camera again. An unusable format counts as a failure even if the user accepted the dialog.
int GenicamDriverContext::showDialog(QWidget*, StreamingDeviceInfo& info) {
    const bool isAccepted = chooseCamera();
    const bool isUnusable = refreshCameraState().isUnusable();
    m_format.describe(info);
    return isAccepted && !isUnusable;
}

QWidget* GenicamDriverContext::embedDialog(bool /*recreate*/) {
    if (!DeviceDriver::canShowDialogs())
        return nullptr;
    // m_optionsWidget can track only one page, so the previous one is deleted first. If it is
    // already gone, the pointer is null and nothing happens.
    delete m_optionsWidget;
    m_optionsWidget = new GenICamOptionsWidget(m_manager, false, m_isArmed);
    m_manager->settingsDialogCreated(true);
    return m_optionsWidget;
}

// Disconnection and reconnection

QString GenicamDriverContext::missingCamera() const {
    // An empty result means that there is nothing to search for or to report. This includes a
    // camera change in progress, during which the connection may be down on purpose, and a device
    // for which no camera is chosen.
    const bool isLookedFor = m_isOpen && !m_isDialogShown && !m_manager->isChangingCamera();
    return isLookedFor && !cameraState().isConnected ? m_config.cameraIdentifier : QString();
}

void GenicamDriverContext::reportConnectionLoss() {
    // The flag is set only if a camera is really missing, because the exchange is skipped
    // otherwise. It then stays set until connectMissingCamera() clears it, which limits the
    // message to one per loss.
    if (missingCamera().isEmpty() || std::exchange(m_hasReportedConnectionLoss, true))
        return;
    logToHost(Warning, QString::fromStdString(host().cameraName()) + ':',
              "The camera doesn't answer any more. It is connected again as soon as it is back.");
}

bool GenicamDriverContext::connectMissingCamera() {
    m_manager->connectCamera(m_config.cameraIdentifier, nullptr);
    // Must be copied before refreshCameraState() overwrites it with the current time. Otherwise,
    // almost no time would seem to have passed, and a restart of the camera would go unnoticed.
    const auto lastResponse = m_lastResponse;
    if (!refreshCameraState().isConnected)
        return false;
    // If the camera only lost its network connection for a short time, keep what the user has changed since
    // it was started.
    const bool hadPower = lastResponse && hasHadPowerSince(*lastResponse);
    if (!hadPower)
        loadStartupUserSet();
    // Without a start-up user set to load, nothing has restored the user's settings after a power
    // loss, so the message mentions it.
    const bool isChanged = !hadPower && m_config.startupUserSet == -1;
    // Use the same severity as for the disconnection, because the host shows this message in its place.
    if (std::exchange(m_hasReportedConnectionLoss, false))
        logToHost(Warning, QString::fromStdString(host().cameraName()) + ':',
                  isChanged
                      ? "The camera is back. If it was switched off, it has its start-up settings again."
                      : "The camera is back.");
    // Queries the format once more, because the start-up user set may have changed it since the
    // query above.
    notifyConfigChanged(true);
    return true;
}

/// Returns true if the camera has had power since `time`. Returns false if its clock has started again in the
/// meantime, or if it has no clock.
bool GenicamDriverContext::hasHadPowerSince(std::chrono::steady_clock::time_point time) const {
    // Two clocks never run at exactly the same speed.
    constexpr double tolerance = 1.01;
    try {
        const auto uptime = cameraUptime(*m_manager->currentCamera());
        // If the last response was 100 seconds ago, an uptime of 99.5 seconds passes, as it counts
        // as 100.495, while 20 seconds count as 20.2 and mean a restart. Without the tolerance, a
        // camera clock that runs slightly slow would look like a restart. The camera must be
        // connected here.
        return uptime && *uptime * tolerance >= std::chrono::steady_clock::now() - time;
    } catch (const std::exception&) {
        return false;
    }
}

// The format

void GenicamDriverContext::reportUnusableFormat() {
    logToHost(Warning, "Invalid pixel format or resolution.",
              "The current pixel format or resolution cannot be used in this application.");
}

// Frames

/// Reports an error only if it differs from the last one, because the host keeps trying to start the camera.
void GenicamDriverContext::reportStartError(Severity severity, const QString& title, const QString& text) {
    // The new text is stored in either case. arm() clears it after a successful start, so the same
    // error is reported again if it comes back later.
    if (std::exchange(m_reportedStartError, text) != text)
        logToHost(severity, title, text);
}

Problem GenicamDriverContext::missingCameraProblem() const {
    const QString reason = cameraState().reason;
    return {reason.isEmpty() ? "Cannot find the camera.  Check the camera connection." : reason.toStdString(),
            "Unable to initialize camera"};
}

// Returns the problem whether or not it was logged, so that callers can throw it. If the manager
// has no error text, the general text from missingCameraProblem() differs from it and is reported.
Problem GenicamDriverContext::reportMissingCamera(Severity severity) {
    const Problem problem = missingCameraProblem();
    const QString text = QString::fromStdString(problem.text);
    // The manager has already reported its own errors.
    if (text != m_manager->connectError())
        reportStartError(severity, QString::fromStdString(problem.title), text);
    return problem;
}

/// Throws a `Problem` if the format of the camera's pictures has changed, either together with another
/// feature or because another program has changed it. In buffers for the previous format, the new pictures
/// would be damaged or never complete.
void GenicamDriverContext::checkFormat() {
    // A missing camera is left to checkReadiness(), which arm() calls next and which has the
    // messages for it.
    if (!cameraState().isConnected || m_manager->isChangingCamera())
        return;
    const GenicamCameraHandle camera = m_manager->currentCamera();
    // GenApi can cache the values of nodes. Invalidating these three makes the query below read
    // them from the camera, so that changes by other programs are noticed.
    for (const char* const name : {"Width", "Height", "PixelFormat"})
        if (GenApi::INode* const node = camera->nodeMap()->GetNode(name))
            node->InvalidateNode();
    // Copied because refreshCameraState() overwrites m_format. If the query fails or the format is
    // unusable, m_format stays the same, this function returns, and checkReadiness() reports the
    // cause.
    const FrameFormat before = m_format;
    refreshCameraState();
    if (m_format == before)
        return;
    // After this, the host immediately starts the camera again, with buffers for the new format.
    notifyConfigChanged(true);
    throw Problem{"The camera has changed the size or the format of its pictures. The next start has the "
                  "new ones."};
}

/// Throws a `Problem` if the camera can't be started.
void GenicamDriverContext::checkReadiness() {
    if (!isCameraChosen())
        throw Problem{DeviceDriver::noCameraSelected};
    const CameraState camera = cameraState();
    // The camera has never answered since this object was created, so the problem is logged here.
    // If the connection was lost later, the next check only throws, because reportConnectionLoss()
    // handles the message for that.
    if (!camera.isConnected && !m_lastResponse)
        throw reportMissingCamera(Warning);
    if (!camera.isConnected || m_manager->isChangingCamera())
        throw Problem{camera.reason.isEmpty()
                          ? "The camera cannot start streaming because it is not connected. Press the "
                            "Reconnect/Rescan button to try and reconnect to the camera."
                          : camera.reason.toStdString()};
    if (!camera.format)
        throw Problem{"The camera cannot start streaming because it has an invalid pixel format."};
    if (const std::uint32_t multiple = m_format.missedWidthMultiple()) {
        const QString text =
            QString("In order to use the selected packed format, the image width must be a multiple of %1.")
                .arg(multiple);
        reportStartError(Error, "Unable to handle packed format.", text);
        throw Problem{text.toStdString()};
    }
    // Only warns: the start goes on with the settings that the camera already has.
    if (m_manager->networkSettingsPending())
        logToHost(Warning, "Unsaved camera settings.",
                  "There are still unsaved camera settings; camera is streaming without changes");
}

template <typename Prepare>
void GenicamDriverContext::arm(Prepare prepare) {
    // Comes first, because it refreshes the state and the format that checkReadiness() then tests.
    checkFormat();
    checkReadiness();
    if (!prepare())
        throw Problem{"The camera does not start streaming."};
    // Reached only after a successful start. If a check or the preparation fails, the exception
    // leaves the last reported error and m_isArmed unchanged.
    m_reportedStartError.clear();
    m_isArmed = true;
    emit m_manager->sigCameraStateChanged(true);
}

void GenicamDriverContext::prepareRecord(void* const* buffers, bool) {
    arm([&] {
        return m_manager->prepareRecord(const_cast<void**>(buffers), hostBufferCount, int(m_format.size()));
    });
}

void GenicamDriverContext::prepareRecord(const Common::DataTypeHandle& dataType, bool) {
    arm([&] { return m_manager->prepareRecordEx(dataType); });
}

template <typename Frame, typename Take>
Frame GenicamDriverContext::takeFromStream(Take take) {
    // The time counts from the beginning of the call. If `take` has already waited longer than
    // this without a frame, the wait at the end returns immediately.
    constexpr std::chrono::milliseconds minWait{100};
    const auto end = std::chrono::steady_clock::now() + minWait;
    if (m_manager->setRecordFrameInProgress(true)) {
        // Resets the mark on leaving the block, whether a frame is returned or an exception is
        // thrown. It is also reset before the wait below, so it covers only the access to the
        // stream.
        const struct InProgress {
            GenicamCameraManager& manager;
            ~InProgress() { manager.setRecordFrameInProgress(false); }
        } inProgress{*m_manager};
        const GenicamCameraHandle camera = m_manager->currentCamera();
        const auto stream = camera ? camera->stream() : nullptr;
        if (stream)
            if (Frame frame = take(*stream))
                return frame;
    }
    // If the camera is disconnected or being changed, wait here. Otherwise, the host would immediately
    // request the next frame again.
    std::unique_lock lock(m_stopMutex);
    // The condition is checked before sleeping and after each wake-up, so a stop that has already
    // been requested ends the wait at once, and a spurious wake-up doesn't.
    m_stopped.wait_until(lock, end, [this] { return isStopped().load(); });
    return {};
}

std::optional<GenicamDriverContext::FilledBuffer> GenicamDriverContext::recordFrame(void* const*, bool) {
    return takeFromStream<std::optional<FilledBuffer>>(
        [](GenicamStream& stream) -> std::optional<FilledBuffer> {
            FilledBuffer filled{};
            // A negative index means that no buffer was filled. It becomes an empty optional, for
            // which takeFromStream() waits out the rest of its minimum time.
            filled.bufferIndex = stream.takeFilledBuffer(&filled.timestamp);
            return filled.bufferIndex < 0 ? std::nullopt : std::optional(filled);
        });
}

Common::FrameHandle GenicamDriverContext::recordFrame(bool) {
    return waitForFrame(GenicamStream::frameTimeout).frame;
}

GenicamStream::ReceivedFrame GenicamDriverContext::waitForFrame(std::chrono::milliseconds timeout) {
    return takeFromStream<GenicamStream::ReceivedFrame>(
        [=](GenicamStream& stream) { return stream.takeFrame(timeout); });
}

void GenicamDriverContext::stop() {
    {
        // The mutex keeps the notification from falling between a waiting thread's check of
        // isStopped() and its sleep, where it would be lost.
        const std::lock_guard lock(m_stopMutex);
        m_stopped.notify_all();
    }
    m_manager->notifyStop();
}

void GenicamDriverContext::endRecord() {
    // A `CameraChange` has already ended the acquisition.
    if (m_manager->currentCamera() && !m_manager->isChangingCamera())
        m_manager->endRecord();
    logVerbose("After camera manager endrecord");
    // Also reached if the camera has disappeared during the recording, so the manager's listeners
    // learn that the recording is over in that case too.
    m_isArmed = false;
    emit m_manager->sigCameraStateChanged(false);
    logVerbose("After camera state Changed");
}

// Requests

int GenicamDriverContext::generalControl(int request, const Arguments& arguments) {
    enum Operation { IsSupported = 0, Perform = 1 };
    enum Code { SetExposure = 1000, GetExposure = 1001 };
    // Only the low 16 bits select the operation: 0x10001 gives 1, which is Perform.
    const auto operation = request & 0xffff;
    const auto code = arguments[0];
    // Answered before the camera is looked up, so the host can ask while no camera is connected.
    if (operation == IsSupported)
        return code == SetExposure || code == GetExposure;
    const GenicamCameraHandle camera = m_manager->currentCamera();
    if (operation != Perform || !camera || !camera->nodeMap())
        return 0;
    // The arguments carry addresses as integers: 4 is the value, 5 the minimum and 6 the maximum.
    // Setting needs the value's address, while reading skips null addresses.
    const auto number = [&](int index) { return reinterpret_cast<double*>(arguments[index]); };
    double* const value = number(4);
    if (code == SetExposure && value)
        Exposure::set(*camera, *value);
    else if (code == GetExposure)
        Exposure::get(*camera, value, number(5), number(6));
    return 1;
}

// Services for the camera and its manager

void GenicamDriverContext::logToHost(Severity severity, const QString& title, const QString& text) {
    host().logMessage(Common::Log::Level(severity), title.toStdString(), text.toStdString());
}

void GenicamDriverContext::logVerbose(const QString& text) {
    if (m_settings.verboseLogging)
        logToHost(Warning, "Warning", text);
}

/// Event handlers must not throw, so this function reports exceptions instead.
void GenicamDriverContext::callGuarded(const std::function<void()>& function) noexcept {
    try {
        function();
    } catch (...) {
        reportException(DeviceDriver::ReportStyle::LogMessage);
    }
}
