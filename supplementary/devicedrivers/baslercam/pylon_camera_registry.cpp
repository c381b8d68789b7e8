/*
 * Presents the cameras of two transports as one manager and keeps at most one of them connected.
 * deviceList stores the result of a search, in which find looks up serial numbers; connectCamera
 * opens a device from it and replaceDevice publishes it. The acquisition methods take a shared
 * copy of that device and do nothing much without one. The mutex guards just the list and the
 * device pointer, and is released before slow work such as searching or closing.
 */
#include "supplementary/devicedrivers/baslercam/pylon_camera_registry.h"

#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_camera_manager.h"

#include <algorithm>
#include <utility>

PylonCameraRegistry::PylonCameraRegistry(CameraServices& services)
    : GenicamCameraManager(services), m_factory([&, this] {
          // Disconnections of either transport are passed on as this object's own signal, so
          // listeners need to know only the registry.
          const Pylon::CTlFactory::Transports transports{std::make_shared<GigeCameraManager>(services),
                                                         std::make_shared<U3VCameraManager>(services)};
          for (const auto& transport : transports)
              connect(transport.get(), &GenicamCameraManager::sigCameraDisconnected, this,
                      &GenicamCameraManager::sigCameraDisconnected);
          return transports;
      }()) {}

PylonCameraRegistry::~PylonCameraRegistry() = default;

// Available cameras

QStringList PylonCameraRegistry::deviceList(QStringList* displayNames, const SearchOptions& options) {
    // Searches without the lock, so that other threads can still use the previous result. That one
    // is destroyed after the lock is released, because `devices` was declared first.
    Pylon::DeviceInfoList devices = m_factory.EnumerateDevices(options);
    QStringList serials;
    for (const Pylon::CDeviceInfo& device : devices) {
        serials.append(device.GetSerialNumber());
        if (displayNames)
            displayNames->append(device.GetFriendlyName());
    }
    const std::lock_guard lock(m_mutex);
    m_devices.swap(devices);
    return serials;
}

// Returns a copy, which stays valid when another search replaces the list.
std::optional<Pylon::CDeviceInfo> PylonCameraRegistry::find(const QString& serial) const {
    const std::lock_guard lock(m_mutex);
    const auto found = std::find_if(m_devices.begin(), m_devices.end(),
                                    [&](const auto& device) { return device.GetSerialNumber() == serial; });
    return found == m_devices.end() ? std::nullopt : std::optional(*found);
}

// Knows only cameras from the last search; for others the identity is empty.
GenicamCameraManager::Identity PylonCameraRegistry::identity(const QString& identifier) {
    const auto found = find(identifier);
    return found ? Identity{found->GetVendorName(), found->GetModelName(), identifier} : Identity();
}

bool PylonCameraRegistry::isInUse(const QString& identifier) const {
    const auto found = find(identifier);
    return found && found->isInUse();
}

// The connected camera

GenicamCameraHandle PylonCameraRegistry::connectCamera(const QString& identifier, const void* /*settings*/) {
    const CameraChange change(*this);
    // Must come before the check for use below. Otherwise, connecting again to the present camera
    // would find it in use by this very object.
    replaceDevice(nullptr);
    m_openError.clear();
    // An empty identifier just disconnects.
    if (identifier.isEmpty())
        return {};
    // Searches only if the last result doesn't contain the camera, then looks it up again in the
    // new one.
    if (!find(identifier))
        deviceList(nullptr, {.wanted = identifier});
    const auto info = find(identifier);
    // Sets no error text here; problem() finds out itself which of the two cases it is.
    if (!info || info->isInUse())
        return {};
    const Device opened = m_factory.CreateDevice(*info);
    try {
        // The device is published only after it was opened, so other threads never get one that is
        // still connecting. If Open throws, `m_device` stays null.
        opened->Open();
        replaceDevice(opened);
    } catch (const std::exception& problem) {
        // Release the camera, so that others can use it.
        opened->Close();
        m_openError = problem.what();
    }
    // Replace the identifier and the name that the transport has stored there.
    GenicamConfigBlock& config = services().config();
    setConfigText(config.cameraIdentifier, identifier.toStdString());
    setConfigText(config.displayName, displayName(info->GetFriendlyName()).toStdString());
    // Null if opening failed, although the configuration names the camera in that case too.
    return currentCamera();
}

// After the swap, the parameter holds the previous device. It is closed without the lock, because
// the mutex isn't recursive and code reached from Close that calls device() would block forever.
void PylonCameraRegistry::replaceDevice(Device device) {
    {
        const std::lock_guard lock(m_mutex);
        m_device.swap(device);
    }
    if (device)
        device->Close();
}

GenicamCameraHandle PylonCameraRegistry::reconnectCamera(const QString& identifier, const void* settings) {
    connectCamera(identifier, settings);
    // Sent whether or not the camera could be connected.
    services().notifyConfigChanged(true);
    return currentCamera();
}

// The returned copy keeps the device object alive during a caller's work, even if another thread
// replaces it meanwhile. It may be closed by then, though.
PylonCameraRegistry::Device PylonCameraRegistry::device() const {
    const std::lock_guard lock(m_mutex);
    return m_device;
}

GenicamCameraHandle PylonCameraRegistry::currentCamera() const {
    const Device current = device();
    return current ? current->camera() : nullptr;
}

// Without a device, this returns the configured serial number and leaves `deviceInformation`
// unchanged.
QString PylonCameraRegistry::currentIdentifier(DeviceInformation* deviceInformation) const {
    const Device current = device();
    if (deviceInformation && current)
        *deviceInformation = {current->GetDeviceInfo().GetVendorName(),
                              current->GetDeviceInfo().GetModelName()};
    return current ? current->GetDeviceInfo().GetSerialNumber()
                   : QString(services().config().cameraIdentifier);
}

// Checks from the most to the least specific reason: an error while opening, a camera in use, no
// cameras at all, and finally a serial number that wasn't found.
DeviceDriver::Problem PylonCameraRegistry::problem() const {
    const QString identifier = services().config().cameraIdentifier;
    if (!m_openError.isEmpty()) {
        // The message adds its own period, so one at the end of the reason is removed: "No
        // access." becomes "Error: No access.  Please ...".
        const QString reason = m_openError.endsWith('.') ? m_openError.chopped(1) : m_openError;
        return {"Error: " + reason.toStdString() +
                    ".  Please ensure that no other program uses your camera.  The driver notes tell what "
                    "this computer may need for it.",
                "Failed to open camera"};
    }
    // Must come before the lock, because isInUse locks the same mutex through find.
    if (isInUse(identifier))
        return {"Specified camera already in use", "Failed to open camera"};
    const std::lock_guard lock(m_mutex);
    if (m_devices.empty())
        return {"No Basler Pylon supported cameras were detected", "Camera not detected"};
    return {"Specified camera not found", "Camera not detected"};
}

// The settings page

void PylonCameraRegistry::settingsDialogCreated(bool created) {
    // Nothing is disconnected when the page goes away, since Qt drops the connections of a
    // destroyed object.
    if (const GenICamOptionsWidget* const page = created ? services().optionsWidget() : nullptr)
        connect(page, &GenICamOptionsWidget::sigCameraSettingsChanged, this,
                &PylonCameraRegistry::onCameraSettingsChanged);
}

void PylonCameraRegistry::onCameraSettingsChanged(const QString& identifier, bool restartsAcquisition,
                                                  bool isOtherCamera) {
    // connectCamera returns before it writes the configuration if the identifier is empty, so the
    // old names are cleared here.
    if (identifier.isEmpty()) {
        setConfigText(services().config().cameraIdentifier, {});
        setConfigText(services().config().displayName, {});
    }
    if (isOtherCamera)
        connectCamera(identifier, nullptr);
    // True only if a camera is chosen and either it is another one or the change needs a restart.
    // Choosing no camera gives false even if `isOtherCamera` is true.
    services().notifyConfigChanged(!identifier.isEmpty() && (restartsAcquisition || isOtherCamera));
}

// Acquisition

bool PylonCameraRegistry::canStartStreaming() const {
    const Device current = device();
    return current && current->IsOpen();
}

bool PylonCameraRegistry::prepareRecordEx(const Common::DataTypeHandle& dataType) {
    const Device current = device();
    // The grabber is a temporary that holds only a reference to the transport, so creating one for
    // each call loses no state.
    return current && current->GetStreamGrabber().PrepareGrab(dataType);
}

// Having no device counts as success, because there is nothing to end.
bool PylonCameraRegistry::endRecord() {
    if (const Device current = device())
        current->GetStreamGrabber().FinishGrab();
    return true;
}

void PylonCameraRegistry::notifyStop() {
    // The local copy keeps the device alive until the wait is cancelled, even if connectCamera
    // replaces it at the same time.
    if (const Device current = device())
        current->GetStreamGrabber().CancelGrab();
}
