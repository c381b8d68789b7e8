#include "supplementary/devicedrivers/common/run_processing_events.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"

#include <QApplication>
#include <QMessageBox>
#include <QNetworkInterface>

#include <algorithm>
#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

using namespace std::chrono_literals;
using std::chrono::milliseconds;

namespace {

/// Gives a new camera a multicast port and address that no other camera of this process has.
void assignMulticastEndpoint(GigeConfig& settings, const std::map<QString, GigeConfig*>& others) {
    static int lastPort = 60000;
    // Start here, because switches forward packets with some lower addresses to all devices.
    static std::uint32_t lastAddress = QHostAddress("239.255.0.0").toIPv4Address();
    const auto isUsed = [&](auto isSame) {
        return std::any_of(others.begin(), others.end(),
                           [&](const auto& other) { return other.second && isSame(*other.second); });
    };
    do
        ++lastPort;
    while (isUsed([](const GigeConfig& other) { return other.multicastPort == lastPort; }));
    do
        ++lastAddress;
    while (isUsed([](const GigeConfig& other) {
        return QHostAddress(other.multicastAddress).toIPv4Address() == lastAddress;
    }));
    settings.multicastPort = lastPort;
    setConfigText(settings.multicastAddress, QHostAddress(lastAddress).toString().toStdString());
}

} // namespace

/// IP addresses aren't taken from `given`, because changes to them are stored directly.
GigeConfig* GigeCameraManager::takeSettings(const void* given) {
    GigeConfig& stored = storedSettings();
    if (const auto* const settings = static_cast<const GigeConfig*>(given)) {
        stored.accessMode = settings->accessMode;
        stored.packetSize = settings->packetSize;
        stored.logFrameDrops = settings->logFrameDrops;
        stored.heartbeatTimeout = settings->heartbeatTimeout;
    }
    if (stored.multicastPort == -1)
        assignMulticastEndpoint(stored, camerasInUse(false));
    m_settings = stored;
    return &m_settings;
}

void GigeCameraManager::applySettings(const QString& identifier, const GigeConfig* settings,
                                      bool renewWidget) {
    connectCamera(identifier, settings);
    services().notifyConfigChanged(renewWidget);
    const bool hasAddress = !m_device || !m_device->connection.interfaceAddress.isNull();
    if (!camera() && !identifier.isEmpty() && hasAddress && !std::exchange(m_hasReportedAddressError, true))
        logToHost(CameraServices::Warning, "Unable to connect to camera.",
                  "The current static IP address cannot be used. Please try forcing another ip address.");
}

void GigeCameraManager::onCameraSettingsChanged(QString identifier, bool restartsAcquisition,
                                                bool isOtherCamera, void* settings) {
    if (identifier.isEmpty()) {
        setConfigText(services().config().cameraIdentifier, {});
        setConfigText(services().config().displayName, {});
    }
    applySettings(identifier, static_cast<const GigeConfig*>(settings),
                  !identifier.isEmpty() && (restartsAcquisition || isOtherCamera));
}

void GigeCameraManager::onLogFrameDropsStateChanged(bool isOn) {
    storedSettings().logFrameDrops = isOn;
    takeSettings(nullptr);
    services().notifyConfigChanged(false);
}

void GigeCameraManager::onHeartbeatTimeoutValueChanged(int value) {
    storedSettings().heartbeatTimeout = std::uint32_t(value);
    takeSettings(nullptr);
    services().notifyConfigChanged(false);
    if (const auto current = camera())
        current->setHeartbeat(milliseconds(value));
}

// The camera's address

void GigeCameraManager::changeAddress(const gige_device_info_t& device, const QHostAddress& address,
                                      const QHostAddress& subnet) {
    Devices devices = runProcessingEvents([&] {
        // If the camera still replies from its old address after `addressChangeTimeout`, it has rejected the
        // new one.
        constexpr milliseconds restartTimeout = 5s, addressChangeTimeout = 2s, pause = 300ms;
        try {
            GigeDiscovery::forceAddress(device, address, subnet);
        } catch (const std::system_error&) {
            // The network interface has been removed together with the camera. The search shows that.
        }
        const auto begin = std::chrono::steady_clock::now();
        for (;;) {
            Devices found = GigeDiscovery::findCameras(true, [](const auto&) { return false; });
            const auto camera = found.find(device.key);
            const bool isThere = camera != found.end();
            const bool isBack =
                isThere && (address.toIPv4Address() == 0 || camera->second.connection.camera == address);
            if (isBack ||
                std::chrono::steady_clock::now() > begin + (isThere ? addressChangeTimeout : restartTimeout))
                return found;
            std::this_thread::sleep_for(pause);
        }
    });
    const auto camera = devices.find(device.key);
    if (camera != devices.end() && camera->second.connection.camera != address)
        m_rejectedAddress = {device.key, address};
    const std::lock_guard lock(m_mutex);
    m_devices = std::move(devices);
}

namespace {

/// Returns true if a single device can have this address. Other addresses belong to the whole network, to a
/// group or to this computer.
bool isForOneDevice(const QHostAddress& address, const QHostAddress& subnet) {
    const std::uint32_t deviceBits = ~subnet.toIPv4Address();
    const std::uint32_t device = address.toIPv4Address() & deviceBits;
    return device != 0 && device != deviceBits && !address.isMulticast() && !address.isLoopback();
}

} // namespace

/// Gives the camera its forced IP address if it has a different one. This is necessary for each connection,
/// because the camera loses the address when it loses power. If the camera has rejected the address, it isn't
/// sent again until the user requests it.
void GigeCameraManager::applyForcedAddress(const QString& identifier) {
    GigeConfig& settings = storedSettings();
    const QHostAddress address(settings.forceIpAddress), subnet(settings.forceIpSubnet);
    // With read-only access, don't change the address, because another program may be using the camera.
    const bool isForced = settings.forceIpEnabled && settings.accessMode != GigeConfig::ReadOnly;
    const auto device = isForced ? findDevice(identifier) : std::nullopt;
    if (!device)
        return;
    if (device->connection.camera == address)
        return m_rejectedAddress.reset();
    if (m_rejectedAddress == std::pair(device->key, address))
        return;
    const Devices devices = options({});
    const bool isTaken = std::any_of(devices.begin(), devices.end(), [&](const auto& other) {
        return other.second.connection.camera == address;
    });
    // With such an address, the camera could no longer be found, and other devices might become unreachable,
    // too.
    const char* const addressError =
        isTaken ? "The selected static IP Address is being used for another camera."
        : QNetworkInterface::allAddresses().contains(address)
            ? "The selected static IP Address is this computer's own."
        : !isForOneDevice(address, subnet) ? "No camera can have the selected static IP Address."
                                           : nullptr;
    if (!addressError)
        return changeAddress(*device, address, subnet);
    settings.forceIpEnabled = false;
    takeSettings(nullptr);
    logToHost(CameraServices::Warning, "Unavailable IP Address.", addressError);
}

void GigeCameraManager::storeForcedAddress(bool isOn, const QString& address, const QString& subnet) {
    m_rejectedAddress.reset();
    GigeConfig& settings = storedSettings();
    settings.forceIpEnabled = isOn;
    setConfigText(settings.forceIpAddress, address.toStdString());
    setConfigText(settings.forceIpSubnet, subnet.toStdString());
}

void GigeCameraManager::forceIP(const QString& address, const QString& subnet, std::uint64_t key) {
    storeForcedAddress(true, address, subnet);
    connectCamera(QString::number(key), nullptr);
}

void GigeCameraManager::onApplyForceIP(QString address, QString subnet, quint64 key, bool /*isApplied*/) {
    forceIP(address, subnet, key);
    services().notifyConfigChanged(true);
}

void GigeCameraManager::onForceIPCheckStateChanged(bool isOn, QString address, QString subnet) {
    const QString identifier = currentIdentifier();
    storeForcedAddress(isOn, address, subnet);
    if (const auto device = isOn ? std::nullopt : m_device) {
        // Release the camera first, because it would keep its address while we control it.
        const CameraChange change(*this);
        release();
        changeAddress(*device, {}, {});
    }
    applySettings(identifier, nullptr, true);
}

// Multicast

namespace {

void showMulticastError(const QString& text) {
    QMessageBox::warning(QApplication::activeWindow(), "Invalid multicast specification", text);
}

} // namespace

bool GigeCameraManager::isMulticastAllowed(const QHostAddress& address, int port) const {
    const auto others = camerasInUse(false);
    const auto isUsed = [&](auto isSame) {
        return std::any_of(others.begin(), others.end(), [&](const auto& other) {
            return other.second && other.second != &m_settings && isSame(*other.second);
        });
    };
    if (!address.isMulticast()) {
        showMulticastError("The IP address specified is not a multicast address, please specify an address "
                           "between 224.0.0.0 and 239.255.255.255 (inclusive).");
    } else if (isUsed([&](const GigeConfig& other) {
                   return QHostAddress(other.multicastAddress) == address;
               })) {
        showMulticastError("The multicast IP specified is already in use.");
    } else if (isUsed([&](const GigeConfig& other) { return other.multicastPort == port; })) {
        showMulticastError("The port specified is already in use.");
    } else {
        return true;
    }
    return false;
}

void GigeCameraManager::multicast(const QString& address, const QString& port) {
    GigeConfig& settings = storedSettings();
    settings.multicastEnabled = true;
    if (isMulticastAllowed(QHostAddress(address), port.toInt())) {
        setConfigText(settings.multicastAddress, address.toStdString());
        settings.multicastPort = port.toInt();
    }
    takeSettings(nullptr);
}

void GigeCameraManager::onMulticast(bool isOn, QString address, QString port, bool isApplied) {
    if (isApplied)
        multicast(address, port);
    storedSettings().multicastEnabled = isOn;
    applySettings(currentIdentifier(), nullptr, false);
}
