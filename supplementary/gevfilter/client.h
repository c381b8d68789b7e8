#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/file_handle.h"
#include "supplementary/gevfilter/ring.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include <sys/socket.h>

/// A program's connection to the service. Handles one request at a time, and never blocks.
class Client {
public:
    struct Request {
        std::uint32_t code;
        std::string input;
        std::uint32_t maxOutputSize;
    };

    explicit Client(int connection);
    ~Client();

    int handle() const { return m_socket.number(); }
    /// The process at the other end.
    const ucred& process() const { return m_process; }

    /// Returns the events for which the connection must be polled.
    short eventsToPoll() const;
    /// Returns nothing if the request isn't complete yet, or if the response to the previous one isn't.
    std::optional<Request> takeRequest();
    bool isDisconnected() const { return m_isDisconnected; }
    void setDisconnected() { m_isDisconnected = true; }

    /// Sends `output`, or as much of it as the client has requested.
    void respond(PacketFilter::Status status, const std::string& output = {});
    /// Sends the ring's oldest bytes. They stay in the ring until they are sent.
    void respondWithData(std::shared_ptr<Ring> ring, std::uint32_t maxSize);
    /// Continues to send the response.
    void send();

    /// Responds when the ring contains `size` bytes, is half full or no longer exists.
    void beginWait(const std::shared_ptr<Ring>& ring, std::uint32_t size);
    bool isWaitingFor(const std::shared_ptr<Ring>& ring) const {
        return m_isWaiting && m_waitRing.lock() == ring;
    }
    void checkWait();
    void endWait();

private:
    /// Returns false if the input doesn't contain `size` bytes yet.
    bool fillInput(std::size_t size);
    void begin(PacketFilter::Status status, std::size_t size);

    const FileHandle m_socket;
    const ucred m_process;
    bool m_isDisconnected = false;
    /// The received part of the current request.
    std::string m_input;
    std::uint32_t m_maxOutputSize = 0;
    /// Data that must still be sent, followed by the oldest `m_ringBytes` bytes of `m_ring`.
    std::string m_output;
    std::shared_ptr<Ring> m_ring;
    std::uint32_t m_ringBytes = 0;

    bool m_isWaiting = false;
    std::weak_ptr<Ring> m_waitRing;
    std::uint32_t m_waitSize = 0;
};
