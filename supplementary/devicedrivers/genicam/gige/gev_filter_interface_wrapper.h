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

/// A ring of the packet filter, in which it gathers what a camera sends to one network adapter. Used by
/// one thread. What follows the construction raises `std::system_error` when the filter is gone.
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

    /// Called now and then while the filter owes an answer, with the time since it was asked. False: do
    /// without the filter.
    using WaitCallback = std::function<bool(std::chrono::milliseconds waited)>;

    /// The filter may have to be started first.
    GEVFilterInterfaceWrapper(const QString& adapterHardwareAddress, const QString& adapterName,
                              WaitCallback waitCallback);
    GEVFilterInterfaceWrapper(const GEVFilterInterfaceWrapper&) = delete;
    GEVFilterInterfaceWrapper& operator=(const GEVFilterInterfaceWrapper&) = delete;
    /// Leaves nothing of it in the filter.
    ~GEVFilterInterfaceWrapper();

    Status status() const { return m_status; }

    void addFilter(const QHostAddress& source, const QHostAddress& destination, std::uint16_t port);
    /// Until so many bytes are there, the time is over or `wakeUp` is set.
    void waitForData(std::uint32_t bytes, std::chrono::milliseconds timeout,
                     const Common::WakeUpEvent& wakeUp);
    /// Hands on what there is: returns how many packets.
    int receive(ImageAssembler& images);
    std::uint64_t receivedBytes() const { return m_receivedBytes; }

private:
    class Connection {
    public:
        /// It needn't succeed.
        Connection();
        Connection(const Connection&) = delete;
        Connection& operator=(const Connection&) = delete;
        ~Connection();

        int handle() const { return m_handle; }
        bool isOpen() const { return m_handle >= 0; }
        void sendRequest(PacketFilter::Request request, const QByteArray& input,
                         std::uint32_t maxOutputSize) const;
        /// Appends the output; false: the filter refuses.
        bool receiveResponse(std::uint32_t maxOutputSize, std::vector<std::uint8_t>& output) const;

        // Or piece by piece

        struct ResponseHeader {
            std::uint32_t status, size;
        };
        ResponseHeader takeHeader() const;
        /// What is there of it, at least a byte; with `MSG_WAITALL` all of it.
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

    /// None: nobody has anything else to do.
    WaitCallback m_waitCallback;
    const Connection m_requests;
    const Connection m_waits;
    bool m_isWaiting = false;
    /// The adapter's, among the filter's instances.
    QByteArray m_name;
    std::uint32_t m_ring = 0;
    Status m_status;
    /// Small enough to stay near the processor.
    std::vector<std::uint8_t> m_records = std::vector<std::uint8_t>(512 << 10);
    /// So much of them is there, and isn't handed on: the beginning of a packet, at most.
    std::size_t m_recordBytes = 0;
    std::uint64_t m_receivedBytes = 0;
};
