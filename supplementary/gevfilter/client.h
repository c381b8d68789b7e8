#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/file_handle.h"
#include "supplementary/gevfilter/ring.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include <sys/socket.h>

/// One connection of a program. It has one request at a time, and never holds anybody up.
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

    /// What to poll the connection for.
    short eventsToPoll() const;
    /// None: it isn't complete, or the one before isn't answered.
    std::optional<Request> takeRequest();
    bool isDisconnected() const { return m_isDisconnected; }
    void setDisconnected() { m_isDisconnected = true; }

    /// As much of the output as the client wants.
    void respond(PacketFilter::Status status, const std::string& output = {});
    /// The ring's oldest bytes, which it keeps until they are sent.
    void respondWithData(std::shared_ptr<Ring> ring, std::uint32_t maxSize);
    /// Goes on with the answer.
    void send();

    /// Answers once the ring holds so much, or is gone.
    void beginWait(const std::shared_ptr<Ring>& ring, std::uint32_t size);
    bool isWaitingFor(const std::shared_ptr<Ring>& ring) const {
        return m_isWaiting && m_waitRing.lock() == ring;
    }
    void checkWait();
    void endWait();

private:
    /// False: that isn't there yet.
    bool fillInput(std::size_t size);
    void begin(PacketFilter::Status status, std::size_t size);

    const FileHandle m_socket;
    const ucred m_process;
    bool m_isDisconnected = false;
    /// Of the request that is coming.
    std::string m_input;
    std::uint32_t m_maxOutputSize = 0;
    /// What is still to be sent; then so much of the ring.
    std::string m_output;
    std::shared_ptr<Ring> m_ring;
    std::uint32_t m_ringBytes = 0;

    bool m_isWaiting = false;
    std::weak_ptr<Ring> m_waitRing;
    std::uint32_t m_waitSize = 0;
};
