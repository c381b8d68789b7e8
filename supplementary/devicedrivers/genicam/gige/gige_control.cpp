#include "supplementary/devicedrivers/genicam/gige/gige_control.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"

#include <QThread>

#include <algorithm>
#include <iterator>

using GenICam_3_1::NoResponseException;
using GenICam_3_1::RequestRejectedException;

namespace {

struct AccessMode {
    std::uint32_t privilege;
    const char* name;
};
/// The index is the access mode in the settings.
constexpr AccessMode accessModes[]{
    {1, "Exclusive"}, {2, "Control"}, {0, "Read-Only"}, {6, "Control-Switchover"}};

const AccessMode& accessMode(std::uint32_t number) {
    return accessModes[number < std::size(accessModes) ? number : 0];
}

} // namespace

GigeControl::GigeControl(std::shared_ptr<GigePort> port, std::uint32_t accessMode, CameraServices& services)
    : m_port(std::move(port)), m_accessMode(accessMode), m_services(services) {}

GigeControl::~GigeControl() {
    stop();
    if (isReadOnly())
        return;
    // Don't wait for a reply if the camera is unresponsive. If it is only slow, it still receives the
    // command, and other programs can use it immediately.
    m_port->setWaitForAcknowledge(m_port->unresponsiveTime() == Clock::duration::zero());
    try {
        GigeRegister::write(*m_port, GigeRegister::ControlPrivilege, 0);
    } catch (const std::exception&) {
        // The camera is disconnected, or another program controls it.
    }
    m_port->setWaitForAcknowledge(true);
}

void GigeControl::acquire() {
    if (isReadOnly())
        return;
    try {
        GigeRegister::write(*m_port, GigeRegister::ControlPrivilege, accessMode(m_accessMode).privilege);
    } catch (const RequestRejectedException&) {
        // The next heartbeat reports this.
    }
}

void GigeControl::start() {
    m_thread = std::thread([this] { run(); });
}

void GigeControl::stop() {
    if (!m_thread.joinable())
        return;
    {
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
        m_changed.notify_all();
    }
    m_port->setWaitForAcknowledge(false);
    m_thread.join();
    m_port->setWaitForAcknowledge(true);
}

void GigeControl::setHeartbeat(std::chrono::milliseconds interval) {
    // No interval was set, so keep the default.
    if (interval.count() <= 0)
        return;
    const std::lock_guard lock(m_mutex);
    m_isIntervalNew |= interval != m_interval;
    m_interval = interval;
    m_changed.notify_all();
}

bool GigeControl::isReadOnly() const {
    return accessMode(m_accessMode).privilege == 0;
}

void GigeControl::run() {
    QThread::currentThread()->setObjectName("GigeCameraControlThread");
    std::unique_lock lock(m_mutex);
    while (!m_isEnding) {
        lock.unlock();
        const auto begin = Clock::now();
        if (!sendHeartbeat()) {
            m_port->close();
            emit sigStartReconnect();
            return;
        }
        lock.lock();
        // Send the next heartbeat immediately if the interval changes, because it also updates the camera's
        // timeout. Otherwise, a longer interval could exceed the old timeout.
        while (!m_isEnding && !m_isIntervalNew && Clock::now() < begin + m_interval)
            m_changed.wait_until(lock, begin + m_interval);
        m_isIntervalNew = false;
    }
}

bool GigeControl::sendHeartbeat() {
    constexpr std::chrono::seconds unresponsiveTimeout{5};
    constexpr std::uint32_t privileges = 7;
    // Streaming may start while this function waits for a reply. In this case, the next heartbeat shows
    // whether the camera has stopped.
    const bool isStreaming = m_isStreaming;
    try {
        std::uint32_t held = 0;
        try {
            held = GigeRegister::read(*m_port, GigeRegister::ControlPrivilege) & privileges;
        } catch (const RequestRejectedException&) {
            // Another program has exclusive access to the camera.
        }
        if (isReadOnly())
            return true;
        if (held == 0 && m_isStreaming)
            return !isStreaming;
        updateAccessMode(held);
        setCameraTimeout();
    } catch (const NoResponseException&) {
        return m_port->unresponsiveTime() <= unresponsiveTimeout;
    }
    return true;
}

void GigeControl::updateAccessMode(std::uint32_t held) {
    const AccessMode& mode = accessMode(m_accessMode);
    // Check `m_isAcquired`, too, because another program may have the same privilege.
    if (held == mode.privilege && m_isAcquired == true)
        return;
    bool isAcquired = true;
    try {
        GigeRegister::write(*m_port, GigeRegister::ControlPrivilege, mode.privilege);
    } catch (const RequestRejectedException&) {
        isAcquired = false;
    }
    if (isAcquired != m_isAcquired.value_or(true)) {
        const QString title =
            isAcquired ? "Successfully acquired %1 access." : "Not able to acquire %1 access.";
        m_services.logToHost(isAcquired ? CameraServices::Information : CameraServices::Warning,
                             title.arg(mode.name),
                             isAcquired ? "Indicated access mode has been acquired"
                                        : "Ensure that the camera is connected and there is not another user "
                                          "connected with higher access privileges.");
    }
    m_isAcquired = isAcquired;
}

/// Sets the camera's heartbeat timeout. It must be long enough to keep control if a few heartbeats are lost,
/// but after a crash, other programs should soon be able to use the camera.
void GigeControl::setCameraTimeout() {
    constexpr std::uint32_t minTimeout = 5000;
    std::unique_lock lock(m_mutex);
    const std::uint32_t wanted = std::max(minTimeout, 2 * std::uint32_t(m_interval.count()));
    lock.unlock();
    try {
        // If the camera has a longer timeout that we didn't set, keep it.
        const std::uint32_t held = GigeRegister::read(*m_port, GigeRegister::HeartbeatTimeout);
        if (held >= wanted && m_cameraTimeout <= wanted)
            return;
        GigeRegister::write(*m_port, GigeRegister::HeartbeatTimeout, wanted);
        m_cameraTimeout = wanted;
    } catch (const RequestRejectedException&) {
        // The camera keeps its own timeout.
    }
}
