/*
 * Keeps the list of cameras found on the network and opens the connection to one of them. Search
 * results are stored in `m_devices` under `m_mutex`, so later lookups can often do without another
 * search. To connect, the manager looks up the device, reuses or creates its port, takes control,
 * starts the heartbeats and only then loads the camera's description. When the heartbeat thread
 * loses the camera, a queued signal brings the news to the manager's thread, where it is recorded
 * in `m_needsReconnect` and announced.
 */
#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"

#include "supplementary/devicedrivers/common/run_processing_events.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/camera_description.h"
#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera.h"
#include "supplementary/devicedrivers/genicam/gige/gige_stream.h"

#include <utility>

using GenICam_3_1::RuntimeException;

GigeCameraManager::GigeCameraManager(CameraServices& services) : TransportManager(services) {}

// Calls `release` here, because during the base class's destructor a virtual call would no longer
// reach this class's override.
GigeCameraManager::~GigeCameraManager() {
    release();
}

// Finding cameras

namespace {

QString nameOf(const gige_device_info_t& device) {
    return device.model + ' ' + macAddressText(device.key);
}

// Falls back to the MAC address, so the result isn't empty for cameras that report no serial
// number. The search for a wanted camera and `identity` both use this function, so a serial number
// obtained from one is recognized by the other.
QString serialOf(const gige_device_info_t& device) {
    return device.serial.isEmpty() ? macAddressText(device.key) : device.serial;
}

/// Returns what the user can do if the network interface to the camera has no IP address.
std::string missingAddress(const gige_device_info_t& device) {
    constexpr std::uint32_t lastPart = 0xFF;
    // Replaces only the last octet of the camera's address, so the suggestion is a close neighbor
    // but never the camera's own address. A camera ending in 57 gives a suggestion ending in 1,
    // and a camera ending in 1 gives one ending in 2.
    const std::uint32_t camera = device.connection.camera.toIPv4Address();
    const QHostAddress neighbor((camera & ~lastPart) | ((camera & lastPart) == 1 ? 2 : 1));
    return QString(
               "Its network interface \"%1\" has no address. Give it one such as %2 (subnet mask %3) in the "
               "system's network settings.")
        .arg(device.connection.interfaceName, neighbor.toString(), device.subnet.toString())
        .toStdString();
}

} // namespace

GigeCameraManager::Devices GigeCameraManager::options(const SearchOptions& options) {
    const auto isWanted = [&](const gige_device_info_t& device) {
        return options.wanted == QString::number(device.key) || options.wanted == serialOf(device);
    };
    // Stays true once the wanted camera is found. Replies that are already queued are still
    // handled after that, and in a quick search, a new reachable camera among them would otherwise
    // move the deadline into the future again.
    bool isCutShort = false;
    Devices devices = runProcessingEvents([&] {
        return GigeDiscovery::findCameras(options.skipsSlowCameras, [&](const gige_device_info_t& device) {
            return isCutShort = isCutShort || isWanted(device);
        });
    });
    // Locked only after the search, so that other users of the list don't have to wait for the
    // network.
    const std::lock_guard lock(m_mutex);
    // A search that ended early may have missed cameras, so add the ones known before. `merge`
    // keeps the new entry if a key is in both maps. A complete search replaces the list instead,
    // which drops cameras that have gone.
    if (isCutShort)
        devices.merge(m_devices);
    return m_devices = std::move(devices);
}

QStringList GigeCameraManager::deviceList(QStringList* displayNames, const SearchOptions& options) {
    const Devices devices = this->options(options);
    QStringList identifiers, names;
    // Two passes put the reachable cameras first, each group in the order of its keys. If 5 is
    // unreachable but 7 and 9 are reachable, the result is 7, 9, 5. Both lists are filled
    // together, so their indexes match.
    for (const bool isReachable : {true, false})
        for (const auto& [key, device] : devices)
            if (device.isReachable == isReachable) {
                identifiers.append(QString::number(key));
                names.append(nameOf(device));
            }
    if (displayNames)
        *displayNames = names;
    return identifiers;
}

std::optional<gige_device_info_t> GigeCameraManager::findDevice(const QString& identifier) {
    const std::uint64_t key = identifier.toULongLong();
    {
        // The lock must end with this block, because `options` locks the same mutex, which isn't
        // recursive.
        const std::lock_guard lock(m_mutex);
        if (const auto known = m_devices.find(key); known != m_devices.end())
            return known->second;
    }
    // Searches only if the camera isn't in the list yet. The search ends as soon as the camera is
    // found and reachable, but takes its full time if it is absent.
    const Devices devices = options({.wanted = identifier});
    const auto found = devices.find(key);
    return found != devices.end() ? std::optional(found->second) : std::nullopt;
}

// Uses only the stored list and never starts a search. The result is empty for a camera that
// hasn't been found yet.
GenicamCameraManager::Identity GigeCameraManager::identity(const QString& identifier) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_devices.find(identifier.toULongLong());
    if (found == m_devices.end())
        return {};
    const gige_device_info_t& device = found->second;
    return {device.manufacturer, device.model, serialOf(device)};
}

// The connection

GenicamCameraHandle GigeCameraManager::makeCamera(const QString& identifier) {
    applyForcedAddress(identifier);
    m_device = findDevice(identifier);
    if (m_device)
        storeDisplayName(nameOf(*m_device));
    // Thrown outside the `try` block, so that the user sees this specific advice instead of the
    // general message below.
    if (m_device && m_device->connection.interfaceAddress.isNull())
        throw RuntimeException(missingAddress(*m_device));
    try {
        if (!m_device)
            throw GenICam_3_1::NoResponseException("The camera isn't there.");
        return openCamera(*m_device);
    } catch (const CameraDescription::UnfinishedException&) {
        throw;
    } catch (const RuntimeException& problem) {
        // Log the actual reason, because the exception thrown next replaces it with general
        // advice.
        services().logVerbose(QString("VRQ: ") + problem.what());
        throw RuntimeException(
            "The camera cannot be connected. Ensure that someone else is not connected to the camera, "
            "or try forcing the camera IP address to be on the same subnet as your network");
    }
}

// `settings` must point to a `GigeConfig`, since the cast can't check this.
GenicamCameraHandle GigeCameraManager::reconnectCamera(const QString& identifier, const void* settings) {
    applySettings(identifier, static_cast<const GigeConfig*>(settings), false);
    return currentCamera();
}

void GigeCameraManager::reconnect(const QString& identifier, bool addressChanged) {
    applySettings(identifier, nullptr, addressChanged);
}

std::shared_ptr<GigeCamera> GigeCameraManager::openCamera(const gige_device_info_t& device) {
    // Compares the whole connection, including the interface index. An adapter that was plugged in
    // again therefore gets a new port, even if its addresses are the same.
    if (m_port && m_port->connection() == device.connection)
        m_port->reopen();
    else
        m_port = std::make_shared<GigePort>(device.connection, services());

    // If a later step throws, the destructor of this object ends the heartbeat thread and gives up
    // control.
    auto control = std::make_unique<GigeControl>(m_port, m_settings.accessMode, services());
    control->setHeartbeat(std::chrono::milliseconds(m_settings.heartbeatTimeout));
    // Connected before the heartbeats start, so that no signal is missed. The signal comes from
    // the heartbeat thread, and the queued connection moves the handler to the manager's thread.
    // By the time it runs, the port may have been reopened.
    connect(
        control.get(), &GigeControl::sigStartReconnect, this,
        [this] {
            // If the port is open, the camera has already been connected again.
            if (camera() && m_port->isClosed())
                onStartReconnectThread(wantedCamera(), false);
        },
        Qt::QueuedConnection);
    // The heartbeats start before the description is loaded, so that the camera doesn't drop our
    // control if loading takes long.
    std::unique_ptr<GenApi::NodeMap> nodes = runProcessingEvents([&] {
        control->acquire();
        m_port->readPendingTimeout();
        control->start();
        return CameraDescription::loadGige(m_port, services());
    });
    auto camera =
        std::make_shared<GigeCamera>(m_port, std::move(control), std::move(nodes),
                                     std::make_shared<GigeStream>(m_port, device.connection, services()));
    // The program that used the camera last may have ended without stopping it.
    camera->endAcquisition();
    return camera;
}

// Leaves `m_port` in place, so that `openCamera` can reopen it.
void GigeCameraManager::release() {
    TransportManager::release();
    m_device.reset();
}

// Only notes that a new connection is needed and announces the loss. It doesn't connect by itself.
void GigeCameraManager::onStartReconnectThread(QString /*cameraIdentifier*/, bool /*isStartingUp*/) {
    m_needsReconnect = true;
    emit sigCameraDisconnected();
}

void GigeCameraManager::forceReconnection(const QString& /*identifier*/) {
    m_needsReconnect = true;
}

// Does nothing when the dialog closes, because Qt removes the connections when the page is
// destroyed.
void GigeCameraManager::settingsDialogCreated(bool created) {
    const GenICamOptionsWidget* const page = created ? services().optionsWidget() : nullptr;
    if (!page)
        return;
    using Page = GenICamOptionsWidget;
    connect(page, &Page::sigCameraSettingsChanged, this, &GigeCameraManager::onCameraSettingsChanged);
    connect(page, &Page::sigApplyForceIP, this, &GigeCameraManager::onApplyForceIP);
    connect(page, &Page::sigForceIPCheckStateChanged, this, &GigeCameraManager::onForceIPCheckStateChanged);
    connect(page, &Page::sigLogFrameDropsStateChanged, this, &GigeCameraManager::onLogFrameDropsStateChanged);
    connect(page, &Page::sigHeartbeatTimeoutValueChanged, this,
            &GigeCameraManager::onHeartbeatTimeoutValueChanged);
    connect(page, &Page::sigMulticast, this, &GigeCameraManager::onMulticast);
}

// Information about the camera

std::shared_ptr<GigeCamera> GigeCameraManager::camera() const {
    // The cast isn't checked at run time. It relies on `makeCamera` returning nothing but
    // `GigeCamera` objects.
    return std::static_pointer_cast<GigeCamera>(currentCamera());
}

// Leaves `deviceInformation` unchanged if no device is selected. The identifier of the wanted
// camera takes precedence over the one in the configuration.
QString GigeCameraManager::currentIdentifier(DeviceInformation* deviceInformation) const {
    if (deviceInformation && m_device)
        *deviceInformation = {m_device->manufacturer,
                              m_device->model,
                              m_device->deviceVersion,
                              "Mac Address: " + macAddressText(m_device->key),
                              m_device->connection.camera.toString(),
                              m_device->connection.interfaceAddress.toString(),
                              QString("%1.%2").arg(m_device->versionMajor).arg(m_device->versionMinor)};
    return wantedCamera().isEmpty() ? QString(services().config().cameraIdentifier) : wantedCamera();
}

// Acquisition

GenicamCameraHandle GigeCameraManager::cameraToArm() {
    const auto current = camera();
    // The user may have changed the timeout in a dialog. Convert it to a temporary value, because references
    // can't point into a packed struct.
    if (current)
        current->setHeartbeat(std::chrono::milliseconds(std::uint32_t(storedSettings().heartbeatTimeout)));
    return current;
}
