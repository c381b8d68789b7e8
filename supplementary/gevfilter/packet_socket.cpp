#include "supplementary/gevfilter/packet_socket.h"

#include <atomic>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <optional>
#include <system_error>
#include <utility>
#include <vector>

#include <arpa/inet.h>
#include <linux/filter.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <netinet/in.h>
#include <sys/mman.h>
#include <sys/socket.h>

namespace {

constexpr std::size_t blockSize = 512 << 10;
/// The kernel hands over a block when it is full, or this long after its first packet.
constexpr unsigned handOverMilliseconds = 2;
/// Enough blocks for 120 ms in which this process gets no processor time, even if each block is handed over
/// almost empty.
constexpr std::size_t blockCount = 64;

// Offsets in a packet, starting at its IP header

enum Offset : std::uint32_t {
    VersionAndHeaderSize = 0,
    Fragment = 6,
    Protocol = 9,
    SourceAddress = 12,
    DestinationAddress = 16,
    SourcePort = 20,
    DestinationPort = 22,
    UdpLength = 24,
    Payload = 28,
};
constexpr std::uint32_t udpHeaderSize = 8;
/// Version 4, with a header of 20 bytes.
constexpr std::uint8_t plainHeader = 0x45;
/// The fragment's position in the datagram, and the flag for further fragments.
constexpr std::uint32_t fragmentBits = 0x3FFF;

// The kernel's filter

constexpr std::uint16_t loadWord = BPF_LD | BPF_W | BPF_ABS, loadHalf = BPF_LD | BPF_H | BPF_ABS,
                        loadByte = BPF_LD | BPF_B | BPF_ABS, returnConstant = BPF_RET | BPF_K;
constexpr std::uint32_t wholePacket = 0xFFFFFFFF;

struct Field {
    std::uint16_t load;
    std::uint32_t offset;
};
/// The fields that are compared with the entries. They are loaded only once, because otherwise 64 entries
/// would take more memory than some systems allow for a filter.
constexpr Field matched[] = {{loadWord, SourceAddress},
                             {loadWord, DestinationAddress},
                             {loadHalf, SourcePort},
                             {loadHalf, DestinationPort}};

struct Condition {
    /// Index in `matched`.
    std::uint32_t field;
    std::uint32_t value;
};

std::vector<Condition> conditions(const SocketEntry& entry) {
    std::vector<Condition> result{{0, ntohl(entry.sourceAddress)}, {1, ntohl(entry.destinationAddress)}};
    if (entry.sourcePort != 0)
        result.push_back({2, entry.sourcePort});
    result.push_back({3, entry.destinationPort});
    return result;
}

std::vector<sock_filter> program(std::span<const SocketEntry> entries) {
    // Ignore packets sent by this computer, and packets from virtual networks, whose tag has already been
    // removed.
    std::vector<sock_filter> code{
        BPF_STMT(loadWord, std::uint32_t(SKF_AD_OFF + SKF_AD_PKTTYPE)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, PACKET_OUTGOING, 0, 1),
        BPF_STMT(returnConstant, 0),
        BPF_STMT(loadHalf, Fragment),
        BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, fragmentBits, 0, 1),
        BPF_STMT(returnConstant, 0),
    };
    for (const auto& [field, value] :
         {std::pair<Field, std::uint32_t>{{loadWord, std::uint32_t(SKF_AD_OFF + SKF_AD_VLAN_TAG_PRESENT)}, 0},
          {{loadWord, std::uint32_t(SKF_AD_OFF + SKF_AD_PROTOCOL)}, ETH_P_IP},
          {{loadByte, VersionAndHeaderSize}, plainHeader},
          {{loadByte, Protocol}, IPPROTO_UDP}}) {
        code.push_back(BPF_STMT(field.load, field.offset));
        code.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, value, 1, 0));
        code.push_back(BPF_STMT(returnConstant, 0));
    }
    for (std::uint32_t i = 0; i < std::size(matched); ++i) {
        code.push_back(BPF_STMT(matched[i].load, matched[i].offset));
        code.push_back(BPF_STMT(BPF_ST, i));
    }
    for (const SocketEntry& entry : entries) {
        const std::vector<Condition> all = conditions(entry);
        for (std::size_t i = 0; i < all.size(); ++i) {
            const auto toNextEntry = std::uint8_t(2 * (all.size() - i - 1) + 1);
            code.push_back(BPF_STMT(BPF_LD | BPF_MEM, all[i].field));
            code.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, all[i].value, 0, toNextEntry));
        }
        code.push_back(BPF_STMT(returnConstant, wholePacket));
    }
    code.push_back(BPF_STMT(returnConstant, 0));
    return code;
}

// Packets that have passed the filter

template <typename Number>
Number numberAt(std::span<const std::uint8_t> packet, Offset offset) {
    Number result;
    std::memcpy(&result, &packet[offset], sizeof result);
    return result;
}

/// Returns nothing if the datagram is empty or truncated.
std::optional<PacketSocket::Datagram> read(std::span<const std::uint8_t> packet, std::uint64_t number) {
    if (packet.size() <= Payload)
        return {};
    const std::uint32_t length = ntohs(numberAt<std::uint16_t>(packet, UdpLength));
    if (length <= udpHeaderSize || length - udpHeaderSize > packet.size() - Payload)
        return {};
    return PacketSocket::Datagram{number,
                                  numberAt<std::uint32_t>(packet, SourceAddress),
                                  numberAt<std::uint32_t>(packet, DestinationAddress),
                                  ntohs(numberAt<std::uint16_t>(packet, SourcePort)),
                                  ntohs(numberAt<std::uint16_t>(packet, DestinationPort)),
                                  packet.subspan(Payload, length - udpHeaderSize)};
}

tpacket_hdr_v1& headerOf(std::byte* blocks, std::size_t number) {
    std::byte* const block = blocks + number % blockCount * blockSize;
    return reinterpret_cast<tpacket_block_desc*>(block)->hdr.bh1;
}

/// Returns true if the kernel no longer adds packets to the block.
bool isComplete(tpacket_hdr_v1& header) {
    return std::atomic_ref(header.block_status).load(std::memory_order_acquire) & TP_STATUS_USER;
}

void check(int result) {
    if (result < 0)
        throw std::system_error(errno, std::generic_category(), "Network packets can't be read");
}

} // namespace

bool PacketSocket::Datagram::matches(const SocketEntry& entry) const {
    return number >= entry.first && sourceAddress == entry.sourceAddress &&
           destinationAddress == entry.destinationAddress &&
           (entry.sourcePort == 0 || sourcePort == entry.sourcePort) &&
           destinationPort == entry.destinationPort;
}

PacketSocket::PacketSocket(int adapterIndex, std::span<const SocketEntry> entries)
    // Without a protocol, the socket doesn't receive anything yet.
    : m_socket(socket(AF_PACKET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
    check(m_socket.number());
    setEntries(entries);
    makeRing();
    sockaddr_ll address{};
    address.sll_family = AF_PACKET;
    address.sll_protocol = htons(ETH_P_ALL);
    address.sll_ifindex = adapterIndex;
    check(bind(handle(), reinterpret_cast<const sockaddr*>(&address), sizeof address));
}

void PacketSocket::Unmap::operator()(std::byte* blocks) const {
    munmap(blocks, blockSize * blockCount);
}

void PacketSocket::setEntries(std::span<const SocketEntry> entries) {
    std::vector<sock_filter> code = program(entries);
    const sock_fprog filter{std::uint16_t(code.size()), code.data()};
    check(setsockopt(handle(), SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter));
}

void PacketSocket::makeRing() {
    constexpr int version = TPACKET_V3;
    check(setsockopt(handle(), SOL_PACKET, PACKET_VERSION, &version, sizeof version));
    tpacket_req3 request{};
    request.tp_block_size = blockSize;
    request.tp_block_nr = blockCount;
    // Packets only take as much space as they need, but the kernel requires a size anyway.
    request.tp_frame_size = TPACKET_ALIGNMENT << 7;
    request.tp_frame_nr = blockSize / request.tp_frame_size * blockCount;
    request.tp_retire_blk_tov = handOverMilliseconds;
    check(setsockopt(handle(), SOL_PACKET, PACKET_RX_RING, &request, sizeof request));
    void* const blocks =
        mmap(nullptr, blockSize * blockCount, PROT_READ | PROT_WRITE, MAP_SHARED, handle(), 0);
    if (blocks == MAP_FAILED)
        check(-1);
    m_blocks.reset(static_cast<std::byte*>(blocks));
}

std::uint64_t PacketSocket::next() const {
    std::uint64_t result = m_datagrams;
    for (std::size_t i = 0; i < blockCount; ++i) {
        tpacket_hdr_v1& header = headerOf(m_blocks.get(), m_nextBlock + i);
        const bool isLast = !isComplete(header);
        // The kernel updates this number while filling the block.
        result += std::atomic_ref(header.num_pkts).load(std::memory_order_relaxed);
        if (isLast)
            break;
    }
    return result;
}

void PacketSocket::receive(const std::function<void(const Datagram&)>& take) {
    std::size_t blocks = 0;
    while (blocks < blockCount && isComplete(headerOf(m_blocks.get(), m_nextBlock + blocks)))
        ++blocks;
    for (; blocks > 0; --blocks) {
        tpacket_hdr_v1& header = headerOf(m_blocks.get(), m_nextBlock);
        const std::byte* packet = m_blocks.get() + m_nextBlock * blockSize + header.offset_to_first_pkt;
        for (std::uint32_t count = std::exchange(header.num_pkts, 0); count > 0; --count) {
            const auto& description = *reinterpret_cast<const tpacket3_hdr*>(packet);
            if (const auto datagram =
                    read({reinterpret_cast<const std::uint8_t*>(packet) + description.tp_net,
                          description.tp_snaplen},
                         m_datagrams++))
                take(*datagram);
            packet += description.tp_next_offset;
        }
        std::atomic_ref(header.block_status).store(TP_STATUS_KERNEL, std::memory_order_release);
        m_nextBlock = (m_nextBlock + 1) % blockCount;
    }
}
