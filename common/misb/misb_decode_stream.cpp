/*
 * Receives a transport stream over UDP and collects the frames of each enabled stream for other
 * threads. A thread of its own runs the socket's and the timer's handlers. Each datagram is split
 * into packets, and these go to the `PESDecode` for their PID, which returns frames through
 * `pushFrame`. Clients get them from a short queue with `peekFrame` and `takeFrame`. `m_mutex`
 * protects `m_streams`, which both sides use.
 */
#include "common/misb/misb_decode_stream.h"

#include "common/misb/transport_stream.h"
#include "common/system/raise.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/ip/multicast.hpp>

#include <algorithm>
#include <stdexcept>
#include <utility>

using namespace boost::asio;

namespace {

constexpr std::size_t maxFrames = 3;

/// Returns the error's text. Removes the number and the source position that newer versions of Boost append.
std::string reason(const std::exception& error) {
    // Without " [", `find` returns `npos`, and the whole text is kept.
    const std::string text = error.what();
    return text.substr(0, text.find(" ["));
}

// Logs which step failed and passes the exception on unchanged. The constructor then turns it into
// its own error.
template <typename Step>
void attempt(const char* name, Step step) {
    try {
        step();
    } catch (const std::exception& error) {
        Common::report(Common::Log::Information,
                       Common::text("MISB: MISBDecodeStream ( Socket.", name, " = ", reason(error), ")"));
        throw;
    }
}

/// Joins or leaves a multicast group on the network interface with the address `local`.
template <typename Change>
void changeGroup(ip::udp::socket& socket, const ip::address& group, const ip::address& local) {
    // With an IPv4 group, `local` has to be an IPv4 address, too, otherwise `to_v4` throws. For
    // IPv6, the scope in the group's address selects the interface, and `local` isn't used.
    if (group.is_v4())
        socket.set_option(Change(group.to_v4(), local.to_v4()));
    else
        socket.set_option(Change(group.to_v6(), group.to_v6().scope_id()));
}

} // namespace

MISBDecodeStream::MISBDecodeStream(const char* bindAddress, int port, const char* groupAddress, bool decodes)
    : m_decodes(decodes) {
    try {
        open(bindAddress, port, groupAddress);
    } catch (const std::exception& error) {
        Common::raise(Common::text("Socket not opened. ", reason(error)));
    }
    // This has to come before the thread starts, because `run` returns as soon as there is nothing
    // to wait for.
    receive();
    m_thread = std::thread([this] { m_context.run(); });
}

MISBDecodeStream::~MISBDecodeStream() {
    // The thread has to end before the decoders are destroyed, since it may be passing a packet to
    // one of them. `m_mutex` isn't locked here because `pushFrame` locks it.
    m_context.stop();
    m_thread.join();
    for (auto& [id, stream] : m_streams)
        stream.decoder.reset(); // they push frames until then
}

void MISBDecodeStream::open(const char* bindAddress, int port, const char* groupAddress) {
    constexpr int receiveBuffer = 4 << 20; // a large key frame arrives all at once
    const ip::address group = ip::make_address(groupAddress);
    const ip::address local = ip::make_address(bindAddress);
    // The conversion changes numbers out of range: 70000 would become 4464.
    if (port != std::uint16_t(port))
        throw std::out_of_range(Common::text("There is no port ", port, "."));

    attempt("open", [&] { m_socket.open(local.is_v4() ? ip::udp::v4() : ip::udp::v6()); });
    m_socket.set_option(socket_base::receive_buffer_size(receiveBuffer));
    // Several receivers can share a multicast group. With other addresses, the latest receiver would get all
    // datagrams, so sharing isn't allowed.
    m_socket.set_option(socket_base::reuse_address(group.is_multicast()));
    // On Linux, binding to the group's address keeps out datagrams that are sent to other
    // addresses on the same port. `reuse_address` only has an effect if it is set before this.
    attempt("bind", [&] { m_socket.bind({group.is_multicast() ? group : local, std::uint16_t(port)}); });
    if (!group.is_multicast())
        return;
    attempt("set_option(join)", [&] { changeGroup<ip::multicast::join_group>(m_socket, group, local); });
    watchGroup(group, local);
}

/// Joins the multicast group again if nothing has been received for two seconds. This is needed because the
/// system forgets the group when a network adapter is disconnected, and doesn't join it when the adapter is
/// back.
void MISBDecodeStream::watchGroup(const ip::address& group, const ip::address& local) {
    m_watch.expires_after(std::chrono::seconds(2));
    // The addresses are captured by value because the handler runs after this function has
    // returned.
    m_watch.async_wait([this, group, local](boost::system::error_code) {
        // Reads and clears the flag in one step, so each interval starts anew. The handler that
        // sets it runs on the same thread.
        if (!std::exchange(m_hasReceived, false))
            for (const auto change :
                 {changeGroup<ip::multicast::leave_group>, changeGroup<ip::multicast::join_group>})
                try {
                    // Each change has its own `try`, so the group is joined even if leaving it
                    // failed. Leaving comes first because the system refuses to join a group twice
                    // on the same interface.
                    change(m_socket, group, local);
                } catch (const boost::system::system_error&) {
                    // Either the system had forgotten the group, or the adapter is still disconnected.
                }
        watchGroup(group, local);
    });
}

void MISBDecodeStream::receive() {
    m_socket.async_receive(buffer(m_datagram), [this](boost::system::error_code error, std::size_t size) {
        // No further receive is started after an error, so this ends the reception for good.
        if (error) {
            Common::report(Common::Log::Error, "The stream isn't received any more. " + error.message());
            return;
        }
        m_hasReceived = true;
        try {
            // An exception must not leave the handler, because it would end the thread. This way,
            // only the rest of this datagram is lost.
            readDatagram(size);
        } catch (...) {
            Common::report(Common::Log::Warning, "A datagram is lost. " + Common::currentExceptionText());
        }
        // Comes last because the next datagram overwrites `m_datagram`.
        receive();
    });
}

void MISBDecodeStream::readDatagram(std::size_t size) {
    // Networks sometimes duplicate a datagram, which would look like a gap.
    const auto end = m_datagram.begin() + std::ptrdiff_t(size);
    // Only the datagram directly before is compared, so a duplicate that arrives later isn't
    // recognized.
    if (size == m_previousSize && std::equal(m_datagram.begin(), end, m_previousDatagram.begin()))
        return;
    // An incomplete packet at the end is ignored.
    for (std::size_t at = 0; at + transportPacketSize <= size; at += transportPacketSize) {
        const std::uint8_t* const packet = m_datagram.data() + at;
        if (packet[0] != transportSyncByte)
            continue;
        // The PID has 13 bits, the upper 5 of them in the second byte: 0x41 and 0x00 give 0x100.
        const int pid = (packet[1] & 0x1F) << 8 | packet[2];
        // Packets of other streams are ignored until the first program association has arrived.
        if (pid == associationPid)
            m_hasPrograms = true;
        else if (PESDecode* const decoder = m_hasPrograms ? wantedDecoder(pid, packet) : nullptr)
            decoder->push(packet);
    }
    std::copy(m_datagram.begin(), end, m_previousDatagram.begin());
    m_previousSize = size;
}

PESDecode* MISBDecodeStream::wantedDecoder(int pid, const std::uint8_t* packet) {
    // The lock ends with this function, before the caller pushes the packet, because `pushFrame`
    // needs the same mutex. The returned pointer stays valid since decoders are only destroyed
    // after this thread has ended.
    const std::lock_guard lock(m_mutex);
    const auto found = m_streams.find(pid);
    // A stream that is disabled later keeps its decoder but gets no more packets.
    if (found == m_streams.end() || found->second.timesEnabled == 0)
        return nullptr;
    std::unique_ptr<PESDecode>& decoder = found->second.decoder;
    // Decoding starts with a packet that begins a picture. Until then, there is no decoder, and
    // packets are skipped.
    if (!decoder && PESDecode::beginsPicture(packet))
        decoder =
            std::make_unique<PESDecode>(pid, m_settings, m_decodes, [this, pid](DecoderFrameInfo frame) {
                pushFrame(pid, std::move(frame));
            });
    return decoder.get();
}

void MISBDecodeStream::pushFrame(int id, DecoderFrameInfo frame) {
    const std::lock_guard lock(m_mutex);
    // Has no value until the first frame arrives. `oldestFrame` uses this to tell a stream without
    // any frames so far from an empty queue.
    std::optional<std::deque<DecoderFrameInfo>>& frames = m_streams[id].frames;
    if (!frames)
        frames.emplace();
    frames->push_back(std::move(frame));
    // A frame that was peeked at stays in front, so that `takeFrame` returns the same one. If A is
    // taken in A, B, C, D, then B is removed, otherwise A.
    if (frames->size() > maxFrames)
        frames->erase(frames->begin() + (frames->front().isTaken ? 1 : 0));
}

void MISBDecodeStream::setDecoding(int id, bool enable) {
    const std::lock_guard lock(m_mutex);
    // Calls are counted: after enabling twice and disabling once, the stream is still enabled.
    // Surplus calls to disable have no effect, since the count stays at 0.
    for (const int each : {id, companionId(id)}) {
        int& times = m_streams[each].timesEnabled;
        times = std::max(0, times + (enable ? 1 : -1));
    }
}

// The caller must hold `m_mutex` for as long as it uses the reference, which points into the
// queue.
DecoderFrameInfo& MISBDecodeStream::oldestFrame(int id) {
    const auto found = m_streams.find(id);
    if (found == m_streams.end() || !found->second.frames)
        throw std::runtime_error(Common::text("Decoding not enabled for ID \"", id, "\"."));
    if (found->second.frames->empty())
        throw std::runtime_error("No frame available.");
    return found->second.frames->front();
}

DecoderFrameInfo MISBDecodeStream::peekFrame(int id) {
    const std::lock_guard lock(m_mutex);
    DecoderFrameInfo& frame = oldestFrame(id);
    frame.isTaken = true;
    return frame;
}

DecoderFrameInfo MISBDecodeStream::takeFrame(int id) {
    const std::lock_guard lock(m_mutex);
    // This has to be a copy, because `pop_front` destroys the original.
    const DecoderFrameInfo frame = oldestFrame(id);
    m_streams[id].frames->pop_front();
    return frame;
}

bool MISBDecodeStream::allHardware() {
    const std::lock_guard lock(m_mutex);
    int pictureStreams = 0;
    // Streams without a decoder don't count. If there is no decoder at all, the result is false.
    for (const auto& [id, stream] : m_streams)
        if (stream.decoder) {
            if (!stream.decoder->hasHardwareDecoder())
                return false;
            ++pictureStreams;
        }
    return pictureStreams > 0;
}
