#pragma once

#include "supplementary/devicedrivers/genapi/port.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/gige/datagram_socket.h"
#include "supplementary/devicedrivers/genicam/gige/gige_connection.h"
#include "supplementary/devicedrivers/genicam/gige/gvcp.h"

#include <atomic>
#include <mutex>
#include <optional>

/// Reads and writes the registers and memory of a GigE Vision camera over the network. Thread-safe. Each
/// access is made on the calling thread, one at a time. The time limits are in camera_timeouts.h.
///
/// The port is closed when the camera is lost, and the same port is opened again when the camera is back. The
/// camera identifies the program that controls it by the socket from which the requests come. If the requests
/// came from a new socket, the camera could reject them as those of another program.
class GigePort : public GenApi::Port {
public:
    using Clock = DatagramSocket::Clock;

    GigePort(const GigeConnection& connection, CameraServices& services);

    const GigeConnection& connection() const { return m_connection; }

    void read(void* bytes, std::uint64_t address, std::size_t length) override;
    void write(const void* bytes, std::uint64_t address, std::size_t length) override;
    /// Returns true because registers are transferred as numbers in network byte order.
    bool isBigEndian() const override { return true; }

    /// Reads from the camera how long a reply may take, and adapts the number of attempts.
    void readPendingTimeout();
    /// Ends the wait for a reply that the camera has delayed with a pending acknowledge. Thread-safe.
    void endWait() { m_isWaitEnded = true; }
    /// If `waits` is false, commands are still sent, but fail instead of waiting for a reply.
    void setWaitForAcknowledge(bool waits) { m_waitsForAcknowledge = waits; }
    /// While an object of this class exists, at most one command waits for its reply without success. All
    /// later ones fail immediately, but are still sent, in case the camera is only slow.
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

    /// Returns the time since the first command without a reply, or 0 if the camera has replied since then.
    Clock::duration unresponsiveTime() const;
    /// Makes all accesses fail immediately, including the current one, until `reopen` is called.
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
    // Protected by `m_mutex`.
    DatagramSocket m_socket;
    /// How often a command is sent if there is no reply.
    int m_attempts = 2;
    std::optional<Clock::time_point> m_unresponsiveSince;
};
