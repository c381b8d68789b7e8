#pragma once

#include "common/system/wake_up_event.h"
#include "interfaces/packet_filter.h"
#include "supplementary/devicedrivers/genicam/gige/image_assembler.h"

#include <QByteArray>
#include <QHostAddress>
#include <QString>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

/// A ring buffer in which the packet filter collects what a camera sends to one network adapter. Used on only
/// one thread. After construction, functions throw `std::system_error` if the filter has ended.
class GEVFilterInterfaceWrapper {
public:
    enum Status : int {
        Ready = 1,
        NoService = -1,
        /// The filter doesn't know the adapter.
        NoInstance = -2,
        NoStorage = -3,
        NoRing = -4,
    };

    /// Called regularly while waiting for a response from the filter. `waited` is the time since the request.
    /// Return false to continue without the filter.
    using WaitCallback = std::function<bool(std::chrono::milliseconds waited)>;

    /// This can take a while, because the filter may have to be started first.
    GEVFilterInterfaceWrapper(const QString& adapterHardwareAddress, const QString& adapterName,
                              WaitCallback waitCallback);
    GEVFilterInterfaceWrapper(const GEVFilterInterfaceWrapper&) = delete;
    GEVFilterInterfaceWrapper& operator=(const GEVFilterInterfaceWrapper&) = delete;
    /// Removes the ring and its filter entries from the packet filter.
    ~GEVFilterInterfaceWrapper();

    Status status() const { return m_status; }

    void addFilter(const QHostAddress& source, const QHostAddress& destination, std::uint16_t port);
    /// Waits until the ring contains this number of bytes, the time is over or `wakeUp` is set.
    void waitForData(std::uint32_t bytes, std::chrono::milliseconds timeout,
                     const Common::WakeUpEvent& wakeUp);
    /// Passes the packets in the ring to `images`, and returns their number.
    int receive(ImageAssembler& images);
    std::uint64_t receivedBytes() const { return m_receivedBytes; }

private:
    class Connection {
    public:
        /// Check `isOpen` afterwards, because connecting may fail.
        Connection();
        Connection(const Connection&) = delete;
        Connection& operator=(const Connection&) = delete;
        ~Connection();

        int handle() const { return m_handle; }
        bool isOpen() const { return m_handle >= 0; }
        void sendRequest(PacketFilter::Request request, const QByteArray& input,
                         std::uint32_t maxOutputSize) const;
        /// Receives a response and appends its data to `output`. Returns false if the filter has rejected the
        /// request.
        bool receiveResponse(std::uint32_t maxOutputSize, std::vector<std::uint8_t>& output) const;

        // Receiving a response piece by piece

        struct ResponseHeader {
            std::uint32_t status, size;
        };
        ResponseHeader takeHeader() const;
        /// Receives at least one byte and at most `size` bytes, or exactly `size` bytes with `MSG_WAITALL`.
        /// Returns the number of bytes received.
        std::size_t receive(void* bytes, std::size_t size, int flags = 0) const;

    private:
        int m_handle;
    };

    Status open(const QByteArray& hardwareAddress, const QByteArray& name);
    void waitForResponse();
    void requestList(PacketFilter::Request request) const;
    std::vector<QByteArray> takeList();
    QByteArray ringRequest(std::uint32_t value) const;
    QByteArray filterEntry(const QHostAddress& source, const QHostAddress& destination,
                           std::uint16_t port) const;
    bool exchange(PacketFilter::Request request, const QByteArray& input, std::uint32_t maxOutputSize,
                  std::vector<std::uint8_t>& output);
    bool exchange(PacketFilter::Request request, const QByteArray& input);

    int handOnPackets(ImageAssembler& images);

    /// Null if there is nothing else to do during the wait.
    WaitCallback m_waitCallback;
    const Connection m_requests;
    const Connection m_waits;
    bool m_isWaiting = false;
    /// Name of the adapter's instance in the filter.
    QByteArray m_name;
    std::uint32_t m_ring = 0;
    Status m_status;
    /// Small enough to stay in the processor's cache.
    std::vector<std::uint8_t> m_records = std::vector<std::uint8_t>(512 << 10);
    /// Number of bytes in `m_records` that haven't been passed on yet. This is at most the beginning of one
    /// packet.
    std::size_t m_recordBytes = 0;
    std::uint64_t m_receivedBytes = 0;
};
