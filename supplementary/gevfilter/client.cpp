#include "supplementary/gevfilter/client.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include <poll.h>
#include <sys/socket.h>

namespace {

struct RequestHeader {
    std::uint32_t code, inputSize, maxOutputSize;
};
struct ResponseHeader {
    std::uint32_t status, size;
};
/// Size of the largest accepted input, in bytes. No request needs that much.
constexpr std::uint32_t maxInputSize = 4096;

ucred peerProcess(int connection) {
    ucred credentials{};
    socklen_t size = sizeof credentials;
    getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &credentials, &size);
    return credentials;
}

iovec part(Ring::Bytes bytes) {
    return {const_cast<std::uint8_t*>(bytes.data()), bytes.size()};
}

} // namespace

Client::Client(int connection) : m_socket(connection), m_process(peerProcess(connection)) {
    // With a larger buffer, the two ends wait for each other less often. The system may grant less.
    constexpr int wanted = 4 << 20;
    setsockopt(connection, SOL_SOCKET, SO_SNDBUF, &wanted, sizeof wanted);
}

Client::~Client() {
    if (m_ring)
        m_ring->isBeingRead = false;
}

short Client::eventsToPoll() const {
    if (!m_output.empty() || m_ring)
        return POLLRDHUP | POLLOUT;
    return m_isWaiting ? POLLRDHUP : POLLRDHUP | POLLIN;
}

// Requests

std::optional<Client::Request> Client::takeRequest() {
    RequestHeader header;
    if (!m_output.empty() || m_ring || m_isWaiting || !fillInput(sizeof header))
        return {};
    std::memcpy(&header, m_input.data(), sizeof header);
    if (header.inputSize > maxInputSize) {
        m_isDisconnected = true;
        return {};
    }
    if (!fillInput(sizeof header + header.inputSize))
        return {};
    m_maxOutputSize = header.maxOutputSize;
    return Request{header.code, std::exchange(m_input, {}).substr(sizeof header), header.maxOutputSize};
}

bool Client::fillInput(std::size_t size) {
    const std::size_t before = m_input.size();
    if (before >= size)
        return true;
    m_input.resize(size);
    const ssize_t count = recv(handle(), &m_input[before], size - before, MSG_DONTWAIT);
    m_input.resize(before + std::size_t(std::max<ssize_t>(count, 0)));
    m_isDisconnected |= count == 0;
    return m_input.size() == size;
}

// Responses

void Client::begin(PacketFilter::Status status, std::size_t size) {
    const ResponseHeader header{status, std::uint32_t(size)};
    m_output.assign(reinterpret_cast<const char*>(&header), sizeof header);
}

void Client::respond(PacketFilter::Status status, const std::string& output) {
    begin(status, output.size());
    m_output.append(output, 0, m_maxOutputSize);
    send();
}

void Client::respondWithData(std::shared_ptr<Ring> ring, std::uint32_t maxSize) {
    m_ringBytes = ring && !ring->isBeingRead ? std::min({maxSize, m_maxOutputSize, ring->size()}) : 0;
    if (m_ringBytes != 0) {
        m_ring = std::move(ring);
        m_ring->isBeingRead = true;
    }
    begin(PacketFilter::Success, m_ringBytes);
    send();
}

void Client::send() {
    iovec parts[3] = {{m_output.data(), m_output.size()}};
    msghdr message{};
    message.msg_iov = parts;
    message.msg_iovlen = 1;
    if (m_ring)
        for (const Ring::Bytes bytes : m_ring->oldest(m_ringBytes))
            parts[message.msg_iovlen++] = part(bytes);
    const ssize_t count = sendmsg(handle(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (count < 0)
        return;
    const std::size_t ofOutput = std::min(m_output.size(), std::size_t(count));
    m_output.erase(0, ofOutput);
    if (!m_ring)
        return;
    const auto ofRing = std::uint32_t(std::size_t(count) - ofOutput);
    m_ring->free(ofRing);
    m_ringBytes -= ofRing;
    if (m_ringBytes == 0) {
        m_ring->isBeingRead = false;
        m_ring.reset();
    }
}

// Waits

void Client::beginWait(const std::shared_ptr<Ring>& ring, std::uint32_t size) {
    m_isWaiting = true;
    m_waitRing = ring;
    m_waitSize = std::min(size, ring->capacity() / 2);
    checkWait();
}

void Client::checkWait() {
    if (!m_isWaiting)
        return;
    const auto ring = m_waitRing.lock();
    if (!ring || ring->size() >= m_waitSize)
        endWait();
}

void Client::endWait() {
    m_isWaiting = false;
    respond(PacketFilter::Success);
}
