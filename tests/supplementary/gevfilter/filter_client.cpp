#include "tests/supplementary/gevfilter/filter_client.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

void check(bool isDone) {
    if (!isDone)
        throw std::system_error(errno, std::generic_category(), "The packet filter");
}

} // namespace

FilterClient::FilterClient() : m_handle(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::strcpy(address.sun_path, PacketFilter::socketPath);
    check(connect(m_handle, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
}

FilterClient::~FilterClient() {
    close(m_handle);
}

void FilterClient::send(std::uint32_t code, const std::string& input, std::uint32_t maxOutputSize) {
    const std::uint32_t header[] = {code, std::uint32_t(input.size()), maxOutputSize};
    m_maxOutputSize = maxOutputSize;
    const std::string message = std::string(reinterpret_cast<const char*>(header), sizeof header) + input;
    check(::send(m_handle, message.data(), message.size(), MSG_NOSIGNAL) == ssize_t(message.size()));
}

bool FilterClient::hasResponse() const {
    pollfd event{m_handle, POLLIN, 0};
    return poll(&event, 1, 0) == 1;
}

FilterClient::Response FilterClient::receiveResponse() {
    std::uint32_t header[2];
    check(recv(m_handle, header, sizeof header, MSG_WAITALL) == sizeof header);
    std::string output(std::min(header[1], m_maxOutputSize), '\0');
    check(output.empty() ||
          recv(m_handle, output.data(), output.size(), MSG_WAITALL) == ssize_t(output.size()));
    return {header[0], header[1], std::move(output)};
}
