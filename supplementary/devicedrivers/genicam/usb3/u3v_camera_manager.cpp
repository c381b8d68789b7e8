/*
 * Connects to one USB3 camera and reacts when its pictures stop. makeCamera() finds the device,
 * loads its description and subscribes to the camera's signal about missing pictures. That signal
 * leads to onStartReconnectThread(), which either restarts the acquisition on a separate thread or
 * reports the camera as disconnected. Changes on the settings page go through applySettings(),
 * which connects with the new settings, while the halt functions send their request straight to
 * the device.
 */
#include "supplementary/devicedrivers/genicam/usb3/u3v_camera_manager.h"

#include "supplementary/devicedrivers/common/run_processing_events.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/camera_description.h"
#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_camera.h"

#include <algorithm>
#include <limits>
#include <utility>

U3VCameraManager::U3VCameraManager(CameraServices& services)
    : TransportManager(services), m_devices(services) {}

U3VCameraManager::~U3VCameraManager() {
    // Must run before the members are destroyed, because a running restart still uses this object.
    release();
}

QStringList U3VCameraManager::deviceList(QStringList* displayNames, const SearchOptions& /*search*/) {
    return runProcessingEvents([&] { return m_devices.enumerateDeviceList(displayNames); });
}

GenicamCameraManager::Identity U3VCameraManager::identity(const QString& identifier) {
    const std::shared_ptr<USBDevice> device = m_devices.device(identifier);
    return device ? Identity{device->manufacturer, device->model, device->serial} : Identity();
}

// The connection

GigeConfig* U3VCameraManager::takeSettings(const void* settings) {
    if (settings)
        services().config().usb3 = *static_cast<const U3VConfig*>(settings);
    return nullptr;
}

GenicamCameraHandle U3VCameraManager::makeCamera(const QString& identifier) {
    // Store the name even if the camera can't be connected.
    if (const auto known = m_devices.device(identifier))
        storeDisplayName(known->label());
    const auto logStep = [this](const char* step) {
        services().logVerbose(QString("VRQ: U3VCamera : Connect : ") + step);
    };
    std::shared_ptr<U3VPort> port;
    auto nodes = runProcessingEvents([&] {
        logStep("Beginning");
        std::shared_ptr<USBDevice> device = m_devices.device(identifier);
        // A known, connected device is used without a search. Otherwise one new search is made
        // before giving up.
        if (!device || !device->isConnected()) {
            m_devices.enumerateDeviceList();
            device = m_devices.device(identifier);
        }
        if (!device)
            throw GenICam_3_1::NoResponseException("The camera isn't there.");
        port = std::make_shared<U3VPort>(device);
        logStep("Port connected");
        return CameraDescription::loadUsb3(port, services());
    });
    logStep("Retrieved Genicam file from camera.");
    // The camera keeps its own copy of the USB3 settings, so later changes to the configuration
    // don't alter it.
    auto camera = std::make_shared<U3VCamera>(port, std::move(nodes), services().config().usb3, services());
    logStep("stream connected.");
    // Captures only the identifier. A captured handle would keep the camera alive through its own
    // connection.
    connect(camera.get(), &U3VCamera::sigStartReconnect, this,
            [this, identifier] { onStartReconnectThread(identifier, false); });
    storeDisplayName(port->device()->label());
    return camera;
}

void U3VCameraManager::release() {
    TransportManager::release();
    // Waits until the restart has ended, and releases its reference to the camera.
    m_restart = {};
}

// Changes by the user

GenicamCameraHandle U3VCameraManager::reconnectCamera(const QString& identifier, const void* settings) {
    applySettings(identifier, static_cast<const U3VConfig*>(settings), true);
    return currentCamera();
}

bool U3VCameraManager::applySettings(const QString& identifier, const U3VConfig* settings, bool renewWidget) {
    const QStringList present = deviceList();
    // An empty identifier skips this check. If "A1" is wanted and only "B2" is present, the first
    // text of each pair is logged; with an empty list, the second.
    if (!identifier.isEmpty() && !present.contains(identifier)) {
        const bool isAny = !present.isEmpty();
        logToHost(CameraServices::Warning,
                  isAny ? "USB Device not connected." : "No USB devices are connected.",
                  isAny ? "Cannot change USB camera settings. USB camera not found."
                        : "Cannot change USB camera settings. No USB cameras found.");
        return false;
    }
    connectCamera(identifier, settings);
    services().notifyConfigChanged(renewWidget);
    return true;
}

void U3VCameraManager::settingsDialogCreated(bool created) {
    const GenICamOptionsWidget* const page = created ? services().optionsWidget() : nullptr;
    if (!page)
        return;
    using Page = GenICamOptionsWidget;
    connect(page, &Page::sigCameraSettingsChanged, this, &U3VCameraManager::onCameraSettingsChanged);
    connect(page, &Page::sigClearHalt, this, &U3VCameraManager::onClearHalt);
    connect(page, &Page::sigSetHalt, this, &U3VCameraManager::onSetHalt);
    connect(page, &Page::sigGetHaltStatus, this, &U3VCameraManager::onGetHaltStatus);
    connect(page, &Page::sigForceReconnection, this, &U3VCameraManager::onForceReconnection);
}

void U3VCameraManager::onCameraSettingsChanged(QString identifier, bool restartsAcquisition,
                                               bool isOtherCamera, void* settings) {
    GenicamConfigBlock& config = services().config();
    // applySettings() gets null below, so the new settings must already be in the configuration
    // when it connects. This copy brings the old ones back if the camera isn't there.
    const U3VConfig before = config.usb3;
    if (settings)
        config.usb3 = *static_cast<const U3VConfig*>(settings);
    // The names needn't be restored later, because applySettings() can't return false for an empty
    // identifier.
    if (identifier.isEmpty()) {
        setConfigText(config.cameraIdentifier, {});
        setConfigText(config.displayName, {});
    }
    if (!applySettings(identifier, nullptr, !identifier.isEmpty() && (restartsAcquisition || isOtherCamera)))
        config.usb3 = before;
}

// Loss and stalls

void U3VCameraManager::onStartReconnectThread(QString /*cameraIdentifier*/, bool /*isStartingUp*/) {
    // The parameters aren't used; the current camera decides. If it is connected, it is restarted,
    // if not, it is reported as disconnected, and without a camera nothing happens.
    const std::shared_ptr<U3VCamera> current = camera();
    if (current && current->device()->isConnected())
        restart(current);
    else if (current)
        setDisconnected();
}

void U3VCameraManager::setDisconnected() {
    m_needsReconnect = true;
    emit sigCameraDisconnected();
}

void U3VCameraManager::restart(const std::shared_ptr<U3VCamera>& camera) {
    // Only one restart runs at a time, so this thread waits for the previous one. The future is
    // invalid before the first restart and after release().
    if (m_restart.valid())
        m_restart.wait();
    // Runs separately because restartAcquisition() waits for the recovery delay. The captured
    // handle keeps the camera alive meanwhile.
    m_restart = std::async(std::launch::async, [this, camera] {
        try {
            camera->restartAcquisition();
        } catch (const std::exception& problem) {
            services().logVerbose(QString("VRQ: ") + problem.what());
            // The acquisition may work after connecting to the camera again.
            m_needsReconnect = true;
            // Queued, so that sigCameraDisconnected is emitted on this object's thread and not on
            // the restart's.
            QMetaObject::invokeMethod(this, &U3VCameraManager::setDisconnected, Qt::QueuedConnection);
        }
    });
}

void U3VCameraManager::forceReconnection(const QString& identifier) {
    onStartReconnectThread(identifier, false);
}

void U3VCameraManager::onForceReconnection() {
    onStartReconnectThread(wantedCamera(), false);
}

// The halt of the stream

void U3VCameraManager::requestHalt(const QString& identifier, std::uint8_t request, const QString& done,
                                   const QString& failed) {
    const std::shared_ptr<USBDevice> device = m_devices.device(identifier);
    if (!device)
        return services().logVerbose("Error: Could not open USB device.");
    try {
        std::uint8_t status[2] = {};
        // Only the status query asks for data, which goes into the two bytes; the other requests
        // transfer none.
        const int result =
            device->requestHalt(request, status, request == LIBUSB_REQUEST_GET_STATUS ? sizeof status : 0);
        // A negative result is an error and is put into the failure text. Of the success texts,
        // only that of the status query has a placeholder: a first byte of 1, which means halted,
        // gives "Endpoint status: 1".
        services().logVerbose(result < 0           ? failed.arg(result)
                              : done.contains('%') ? done.arg(status[0])
                                                   : done);
    } catch (const std::exception& problem) {
        services().logVerbose(problem.what());
    }
}

void U3VCameraManager::onClearHalt(QString identifier) {
    requestHalt(identifier, LIBUSB_REQUEST_CLEAR_FEATURE, "VRQ: Endpoint clear Halt Success.",
                "VRQ: Error. Endpoint clear Halt: Failed: %1");
}

void U3VCameraManager::onSetHalt(QString identifier) {
    requestHalt(identifier, LIBUSB_REQUEST_SET_FEATURE, "VRQ: Endpoint set Halt Success.",
                "VRQ: Error. Endpoint set Halt: Failed: %1");
}

void U3VCameraManager::onGetHaltStatus(QString identifier) {
    requestHalt(identifier, LIBUSB_REQUEST_GET_STATUS, "Endpoint status: %1",
                "VRQ: Error. Get Status on Endpoint Failed: %1");
}

// Information about the camera

std::shared_ptr<U3VCamera> U3VCameraManager::camera() const {
    // The cast is valid because makeCamera() creates nothing but U3VCamera objects. Without a
    // camera the result is null.
    return std::static_pointer_cast<U3VCamera>(currentCamera());
}

QString U3VCameraManager::currentIdentifier(DeviceInformation* deviceInformation) const {
    const QString identifier =
        wantedCamera().isEmpty() ? QString(services().config().cameraIdentifier) : wantedCamera();
    const auto current = camera();
    // The connected camera's device takes precedence over a lookup. If there is no device,
    // deviceInformation stays as it was.
    const auto device = current ? current->device() : m_devices.device(identifier);
    if (deviceInformation && device)
        *deviceInformation = {device->manufacturer, device->model, {}, "Serial: " + device->serial};
    return identifier;
}

int U3VCameraManager::cameraBufferSize() const {
    // A payload of 1000000 gives 1004096, and a negative one 4096. The upper limit is lowered by
    // 4096 before that is added, so the sum can't exceed the range of int.
    constexpr std::int64_t besidesPicture = 4096, maxSize = std::numeric_limits<int>::max();
    const auto current = camera();
    if (!current)
        return 0;
    std::int64_t picture = current->stream()->bufferSize();
    try {
        // The stream knows the size only after the camera has been armed.
        picture = current->getIntegerValue(current->nodeMap()->GetNode("PayloadSize"));
    } catch (const std::exception&) {
        // If the camera doesn't respond, this is reported elsewhere.
    }
    return int(std::clamp<std::int64_t>(picture, 0, maxSize - besidesPicture) + besidesPicture);
}

// Acquisition

bool U3VCameraManager::canStartStreaming() const {
    const auto current = camera();
    return current && TransportManager::canStartStreaming() && current->device()->isConnected();
}
