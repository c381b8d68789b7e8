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
/// By the number in the settings.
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
    // A camera that was only slow is free for others at once; one that is gone keeps nobody waiting.
    m_port->setWaitForAcknowledge(m_port->unresponsiveTime() == Clock::duration::zero());
    try {
        GigeRegister::write(*m_port, GigeRegister::ControlPrivilege, 0);
    } catch (const std::exception&) {
        // It is gone, or another program controls it.
    }
    m_port->setWaitForAcknowledge(true);
}

void GigeControl::acquire() {
    if (isReadOnly())
        return;
    try {
        GigeRegister::write(*m_port, GigeRegister::ControlPrivilege, accessMode(m_accessMode).privilege);
    } catch (const RequestRejectedException&) {
        // The next heartbeat tells.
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
    // None was set: the usual one stays.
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
        // The camera has to know a new interval before it lasts too long for it.
        while (!m_isEnding && !m_isIntervalNew && Clock::now() < begin + m_interval)
            m_changed.wait_until(lock, begin + m_interval);
        m_isIntervalNew = false;
    }
}

bool GigeControl::sendHeartbeat() {
    constexpr std::chrono::seconds unresponsiveTimeout{5};
    constexpr std::uint32_t privileges = 7;
    // It may begin while the camera is asked: then the next heartbeat tells.
    const bool isStreaming = m_isStreaming;
    try {
        std::uint32_t held = 0;
        try {
            held = GigeRegister::read(*m_port, GigeRegister::ControlPrivilege) & privileges;
        } catch (const RequestRejectedException&) {
            // Another program has the camera for itself.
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
    // Another program may hold the same.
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

/// So that a few lost heartbeats don't cost the control, and that after a crash the camera is soon free.
void GigeControl::setCameraTimeout() {
    constexpr std::uint32_t minTimeout = 5000;
    std::unique_lock lock(m_mutex);
    const std::uint32_t wanted = std::max(minTimeout, 2 * std::uint32_t(m_interval.count()));
    lock.unlock();
    try {
        // A longer one of the camera's own stays.
        const std::uint32_t held = GigeRegister::read(*m_port, GigeRegister::HeartbeatTimeout);
        if (held >= wanted && m_cameraTimeout <= wanted)
            return;
        GigeRegister::write(*m_port, GigeRegister::HeartbeatTimeout, wanted);
        m_cameraTimeout = wanted;
    } catch (const RequestRejectedException&) {
        // The camera goes by its own.
    }
}
