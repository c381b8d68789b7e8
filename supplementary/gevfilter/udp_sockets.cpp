#include "supplementary/gevfilter/udp_sockets.h"

#include <algorithm>
#include <cerrno>
#include <random>

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>

UdpSockets::UdpSockets()
    : m_kernel(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_SOCK_DIAG)) {}

bool UdpSockets::has(uid_t user, SocketEntry& entry, int adapter) const {
    // Any user may join a multicast group.
    if (IN_MULTICAST(ntohl(entry.destinationAddress)))
        return true;
    struct {
        nlmsghdr header;
        inet_diag_req_v2 wanted;
    } request{};
    request.header = {sizeof request, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST, 0, 0};
    request.wanted.sdiag_family = AF_INET;
    request.wanted.sdiag_protocol = IPPROTO_UDP;
    request.wanted.idiag_states = ~0u;
    // Use the addresses as they are in a datagram, where the source is the sender.
    inet_diag_sockid& socketId = request.wanted.id;
    socketId.idiag_src[0] = entry.sourceAddress;
    socketId.idiag_sport = htons(entry.sourcePort);
    socketId.idiag_dst[0] = entry.destinationAddress;
    socketId.idiag_dport = htons(entry.destinationPort);
    socketId.idiag_if = std::uint32_t(adapter);
    std::ranges::copy(entry.socket, socketId.idiag_cookie);

    struct {
        nlmsghdr header;
        inet_diag_msg found;
    } response{};
    // The kernel has already replied when `send` returns. The rest of its response isn't needed.
    if (send(m_kernel.number(), &request, sizeof request, 0) != sizeof request ||
        recv(m_kernel.number(), &response, sizeof response, 0) != sizeof response ||
        response.header.nlmsg_type != SOCK_DIAG_BY_FAMILY || response.found.idiag_uid != user)
        return false;
    std::ranges::copy(response.found.id.idiag_cookie, entry.socket.begin());
    return true;
}

bool UdpSockets::guard(SocketEntry& entry, int adapter) {
    if (IN_MULTICAST(ntohl(entry.destinationAddress)))
        return true;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(entry.destinationPort);
    entry.guard = std::make_shared<FileHandle>(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const int handle = entry.guard->number();
    setsockopt(handle, SOL_SOCKET, SO_BINDTOIFINDEX, &adapter, sizeof adapter);
    // Use a random loopback address. Other programs may use the port at some of these addresses, but can't
    // occupy each of them separately.
    constexpr in_addr_t loopback = 0x7F000000;
    std::random_device random;
    for (int attempts = 3; attempts > 0; --attempts) {
        address.sin_addr.s_addr = htonl(loopback | random() >> 8);
        if (bind(handle, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 ||
            errno != EADDRINUSE)
            return true;
    }
    return false;
}
