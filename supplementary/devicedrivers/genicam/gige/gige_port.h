#pragma once

#include "supplementary/devicedrivers/genapi/port.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/gige/datagram_socket.h"
#include "supplementary/devicedrivers/genicam/gige/gige_connection.h"
#include "supplementary/devicedrivers/genicam/gige/gvcp.h"

#include <atomic>
#include <mutex>
#include <optional>

/// A GigE Vision camera's registers and memory, over the network. Each access is made in the thread
/// that wants it, one at a time. camera_timeouts.h says how long it may take.
class GigePort : public GenApi::Port {
public:
    using Clock = DatagramSocket::Clock;

    GigePort(const GigeConnection& connection, CameraServices& services);

    const GigeConnection& connection() const { return m_connection; }

    void read(void* bytes, std::uint64_t address, std::size_t length) override;
    void write(const void* bytes, std::uint64_t address, std::size_t length) override;
    /// Registers are read and written as numbers.
    bool isBigEndian() const override { return true; }

    /// Asks the camera how long its answers may take.
    void readPendingTimeout();
    /// Of an answer that the camera has put off. From any thread.
    void endWait() { m_isWaitEnded = true; }
    /// False: no answer is waited for; the camera has the command all the same.
    void setWaitForAcknowledge(bool waits) { m_waitsForAcknowledge = waits; }
    /// While one lives, no answer is waited for after the first command without one: the others fail at once.
    /// A camera that is only slow has them all the same.
    class FailFast {
    public:
        explicit FailFast(GigePort& port) : m_port(port) {
            m_port.m_hasTimedOut = false;
            m_port.m_isFailingFast = true;
        }
        FailFast(const FailFast&) = delete;
        FailFast& operator=(const FailFast&) = delete;
        ~FailFast() { m_port.m_isFailingFast = false; }

    private:
        GigePort& m_port;
    };

    /// Since the first access without an answer that no answer has followed.
    Clock::duration unresponsiveTime() const;
    /// Closed, nothing is asked of the camera any more: each access fails at once, the present one, too.
    /// Opened anew, the port is the same to the camera, which so knows who controls it.
    void close() { m_isClosed = true; }
    bool isClosed() const { return m_isClosed; }
    void reopen();

private:
    QByteArray sendCommand(Gvcp::Command command, const QByteArray& payload, int acknowledgeSize);
    std::optional<QByteArray> waitForAcknowledge(const Gvcp::Request& request, int acknowledgeSize,
                                                 Clock::time_point last);
    [[noreturn]] void throwNoResponse();
    void logVerbose(const QString& title, const QString& text);

    const GigeConnection m_connection;
    CameraServices& m_services;
    std::atomic<bool> m_isClosed = false;
    std::atomic<bool> m_isWaitEnded = false;
    std::atomic<bool> m_waitsForAcknowledge = true;
    std::atomic<bool> m_isFailingFast = false;
    /// Only counts while `m_isFailingFast` is true.
    std::atomic<bool> m_hasTimedOut = false;

    mutable std::mutex m_mutex;
    // Guarded by `m_mutex`.
    DatagramSocket m_socket;
    /// That a command is worth.
    int m_attempts = 2;
    std::optional<Clock::time_point> m_unresponsiveSince;
};
