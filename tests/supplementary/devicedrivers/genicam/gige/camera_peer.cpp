/*
 * Simulates a GigE Vision camera whose whole state is a block of register memory. One thread polls
 * two UDP sockets, and each datagram goes through `receiveCommand` and `execute`, which reads or
 * writes the memory; `takeEffect` then lets some written registers act. Starting and stopping only
 * changes `m_isAcquiring`, and the polling loop later passes the change to `m_onAcquisition`,
 * which by default starts or ends a second thread that sends images. `m_mutex` guards the state
 * shared with the test's threads. It isn't recursive, so code that holds it uses `number` and
 * `store`, not `get` and `set`.
 */
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"

#include "tests/supplementary/devicedrivers/genapi/zip.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer_description.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"

#include <QDataStream>
#include <QtEndian>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <system_error>
#include <utility>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr std::uint16_t cameraPort = 3956;
constexpr std::uint32_t memorySize = 0x40000;
// A reply to a search contains the registers from 0x0000 to 0x00F7, which ends 32 bytes after the
// start of `Serial`.
constexpr std::uint32_t introduction = 248;

enum Command : std::uint16_t {
    Discovery = 0x0002,
    ForceIp = 0x0004,
    ReadRegister = 0x0080,
    WriteRegister = 0x0082,
    ReadMemory = 0x0084,
    WriteMemory = 0x0086,
    PendingAcknowledge = 0x0089,
};
enum Status : std::uint16_t {
    Done = 0,
    NotImplemented = 0x8001,
    InvalidParameter = 0x8002,
    InvalidAddress = 0x8003,
    AccessDenied = 0x8006
};
enum Bootstrap : std::uint32_t {
    Version = 0x0000,
    Mac = 0x000A,
    Subnet = 0x0034,
    Gateway = 0x0044,
    Manufacturer = 0x0048,
    Model = 0x0068,
    DeviceVersion = 0x0088,
    Serial = 0x00D8,
    FirstUrl = 0x0200,
    Capabilities = 0x0934,
    HeartbeatTimeout = 0x0938,
    Privilege = 0x0A00,
    StreamPort = 0x0D00,
    StreamPacketSize = 0x0D04,
    StreamDestination = 0x0D18,
    StreamSourcePort = 0x0D1C,
    Manifest = 0x9000,
    OtherUrl = 0x9800,
};
// A user set covers 12 bytes: `Width`, `Height` and `PixelFormat`. `Exposure` is outside and isn't
// saved.
constexpr std::uint32_t features = CameraPeer::Width, featuresOfUserSet = 12;

/// Throws if a system call for a socket has failed, because the test can't continue then.
int checked(int result) {
    if (result < 0)
        throw std::system_error(errno, std::generic_category(), "The tests' camera");
    return result;
}

// The socket belongs to the network of the calling thread. SO_REUSEADDR lets several cameras bind
// the same port and broadcast address, and SO_BROADCAST is needed to reply to senders that have no
// address yet.
int openSocket(const QHostAddress& address) {
    const int handle = checked(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const int yes = 1;
    checked(setsockopt(handle, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes));
    checked(setsockopt(handle, SOL_SOCKET, SO_BROADCAST, &yes, sizeof yes));
    sockaddr_in endpoint{};
    endpoint.sin_family = AF_INET;
    endpoint.sin_port = qToBigEndian(cameraPort);
    endpoint.sin_addr.s_addr = qToBigEndian(address.toIPv4Address());
    checked(bind(handle, reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint));
    return handle;
}

// QDataStream writes big-endian by default, so 1 becomes 00 00 00 01.
QByteArray bytes(std::uint32_t number) {
    QByteArray result;
    QDataStream(&result, QIODevice::WriteOnly) << number;
    return result;
}

} // namespace

CameraPeer::CameraPeer(const Setup& setup) : m_setup(setup), m_memory(memorySize, 0) {
    QByteArray description = cameraPeerDescription;
    if (setup.isLittleEndian)
        description.replace("BigEndian", "LittleEndian");
    // Zip after the replacement above, which needs plain text, and before the URL below, which
    // states the final size.
    if (setup.isZipped)
        description = zipped(description);
    const auto put = [this](std::uint32_t address, const QByteArray& content) {
        m_memory.replace(int(address), content.size(), content);
    };
    put(Description, description);
    // The URL has the form "Local:Peer.xml;10000;size", with address and size in hexadecimal.
    put(setup.hasManifest ? OtherUrl : FirstUrl,
        "Local:" + QByteArray(setup.model) + (setup.isZipped ? ".zip;" : ".xml;") +
            QByteArray::number(Description, 16) + ';' + QByteArray::number(description.size(), 16));
    store(Capabilities, setup.hasManifest ? 0x08000000 : 0);
    // After a header of 8 bytes come two entries of 8 bytes, each ending with the address of a
    // URL. With `hasManifest`, the text at `FirstUrl` stays empty, so only the second entry leads
    // to the description.
    put(Manifest, bytes(2u << 26) + bytes(0) + bytes(0) + bytes(FirstUrl) + bytes(0) + bytes(OtherUrl));

    put(Manufacturer, "Ostrel");
    put(Model, setup.model);
    put(DeviceVersion, "1.0");
    put(Serial, QByteArray::number(qulonglong(setup.key)));
    store(Version, 0x00020001);
    // The key 0x001b210a0b0d gives 00 1b 21 0a from the first part and 0b 0d from the second,
    // whose two zero bytes are cut off.
    put(Mac, bytes(std::uint32_t(setup.key >> 16)) + bytes(std::uint32_t(setup.key << 16)).left(2));
    store(Subnet, 0xffffff00);
    store(HeartbeatTimeout, 3000);
    store(Width, 640);
    store(Height, 480);
    store(PixelFormat, 0x01080001);
    store(Exposure, 10000);
    // This must follow the features above: until a program saves something else, loading any of
    // the three sets restores 640 x 480.
    for (const std::uint32_t number : {0, 1, 2})
        m_userSets[number] = m_memory.mid(int(features), int(featuresOfUserSet));

    std::atomic<bool> isReady = false;
    m_thread = std::thread([&] {
        // A network namespace belongs to a thread, so the camera's thread must enter it itself,
        // before it opens sockets or runs `ip`.
        if (!setup.address.isLoopback())
            CameraNetwork::instance()->enterCameraSide();
        // Nothing catches exceptions on this thread, so a failure here ends the test program.
        takeAddress(setup.address);
        m_broadcasts = openSocket(QHostAddress::Broadcast);
        isReady = true;
        isReady.notify_all();
        processCommands();
    });
    // Wait until both sockets are bound, so that a command sent right after construction reaches
    // the camera.
    isReady.wait(false);
}

CameraPeer::~CameraPeer() {
    m_isEnding = true;
    // Join first, because the camera's thread uses the sockets and can start or stop the stream
    // until it ends.
    m_thread.join();
    stopStream();
    close(m_broadcasts);
    close(m_socket);
    if (!m_address.isLoopback())
        // This fails if the address no longer exists: deleting the first address of a network deletes the
        // others, too.
        CameraNetwork::instance()->runAtCameraSide("ip address del " + m_address.toString().toLatin1() +
                                                   "/24 dev ve1 2>/dev/null");
}

// Its memory

std::uint32_t CameraPeer::number(std::uint32_t address) const {
    return qFromBigEndian<std::uint32_t>(m_memory.constData() + address);
}

// Callers hold `m_mutex`, except the constructor before it starts the thread. Registers are
// big-endian on every machine: 640 is stored as 00 00 02 80.
void CameraPeer::store(std::uint32_t address, std::uint32_t value) {
    qToBigEndian(value, m_memory.data() + address);
}

std::uint32_t CameraPeer::get(std::uint32_t address) const {
    const std::lock_guard lock(m_mutex);
    return number(address);
}

// This changes only the memory. Unlike a write command, it doesn't call `takeEffect`, so setting
// `AcquisitionStart` here starts nothing.
void CameraPeer::set(std::uint32_t address, std::uint32_t value) {
    const std::lock_guard lock(m_mutex);
    store(address, value);
}

QByteArray CameraPeer::memory(std::uint32_t address, int length) const {
    const std::lock_guard lock(m_mutex);
    return m_memory.mid(int(address), length);
}

std::vector<QByteArray> CameraPeer::takeCommands() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_commands, {});
}

void CameraPeer::setForeignControl(std::uint32_t privilege) {
    const std::lock_guard lock(m_mutex);
    end(privilege);
}

/// Ends the control by the current program. This stops the camera.
void CameraPeer::end(std::uint32_t privilege) {
    // Without a controller but with a privilege other than 0, the camera belongs to a foreign
    // program: no caller matches, and the heartbeat timeout doesn't release it.
    m_controller = {};
    store(Privilege, privilege);
    // The next controller must set the port again before images can be sent.
    store(StreamPort, 0);
    m_isAcquiring = false;
}

void CameraPeer::releaseUnresponsiveController() {
    const std::lock_guard lock(m_mutex);
    // Read the timeout each time, because a program can change the register. It is 3000 ms at
    // first.
    const std::chrono::milliseconds timeout(number(HeartbeatTimeout));
    if (m_controller != Caller{} && std::chrono::steady_clock::now() > m_lastCommand + timeout)
        end(0);
}

// The network

void CameraPeer::takeAddress(const QHostAddress& address) {
    const auto change = [](const char* what, const QHostAddress& cameraAddress) {
        if (!cameraAddress.isNull() && !cameraAddress.isLoopback() &&
            std::system(QByteArray("ip address ") + what + ' ' + cameraAddress.toString().toLatin1() +
                        "/24 dev ve1") != 0)
            throw std::runtime_error("The tests' camera gets no address.");
    };
    // At the first call `m_address` is null, so nothing is deleted. The commands need no prefix,
    // because child processes inherit this thread's network.
    change("del", m_address);
    change("add", address);
    // The route was deleted together with the previous camera's address.
    if (!address.isLoopback() && std::system("ip route replace default dev ve1") != 0)
        throw std::runtime_error("The tests' camera can't answer everybody.");
    // Only this socket depends on the address. The one for broadcasts stays open.
    if (m_socket >= 0)
        close(m_socket);
    m_socket = openSocket(address);
    m_address = address;
    set(CurrentAddress, address.toIPv4Address());
}

void CameraPeer::processCommands() {
    // The timeout in milliseconds limits how late the loop notices the end, a silent controller or
    // a changed acquisition if no commands arrive.
    constexpr int pause = 20;
    while (!m_isEnding) {
        // Build this list in each round, because `takeAddress` replaces `m_socket`.
        pollfd sockets[]{{m_broadcasts, POLLIN, 0}, {m_socket, POLLIN, 0}};
        poll(sockets, std::size(sockets), pause);
        for (const pollfd& socket : sockets)
            if (socket.revents & POLLIN)
                receiveCommand(socket.fd);
        releaseUnresponsiveController();
        notifyAcquisition();
    }
}

void CameraPeer::receiveCommand(int socket) {
    constexpr std::size_t maxSize = 1500;
    QByteArray datagram(int(maxSize), 0);
    sockaddr_in sender{};
    socklen_t senderSize = sizeof sender;
    const ssize_t size =
        recvfrom(socket, datagram.data(), maxSize, 0, reinterpret_cast<sockaddr*>(&sender), &senderSize);
    // The header has 8 bytes. An unresponsive camera still takes the datagram from the socket, but
    // neither records nor answers it.
    if (size < 8 || isUnresponsive)
        return;
    datagram.resize(int(size));
    std::uint16_t key = 0, command = 0, length = 0, id = 0;
    QDataStream fields(datagram);
    // For example, a search with the ID 7 has the command 0x0002. Its reply starts with 00 00 00
    // 03 00 f8 00 07: status, command + 1, 248 bytes of payload and the same ID.
    fields >> key >> command >> length >> id;
    // Remember the caller before its address may be replaced by the broadcast address below.
    const Caller caller{sender.sin_addr.s_addr, sender.sin_port};
    // If the sender has no address, reply with a broadcast.
    if (sender.sin_addr.s_addr == 0)
        sender.sin_addr.s_addr = INADDR_BROADCAST;

    const auto sendAcknowledge = [&](std::uint16_t status, std::uint16_t code, const QByteArray& payload) {
        QByteArray reply;
        QDataStream(&reply, QIODevice::WriteOnly) << status << code << std::uint16_t(payload.size()) << id;
        reply += payload;
        sendto(socket, reply.constData(), std::size_t(reply.size()), 0,
               reinterpret_cast<const sockaddr*>(&sender), senderSize);
    };
    // All waiting happens before the lock is taken, so the test can use the camera meanwhile.
    std::this_thread::sleep_for(command == Discovery ? discoveryDelay.load() : acknowledgeDelay.load());
    // Taking the values with `exchange` makes them apply to one command only. A delay of 200 ms is
    // announced as 00 00 00 c8, and the command is executed after it.
    const auto delay = nextDelay.exchange({});
    if (sendsPendingAcknowledge.exchange(false))
        sendAcknowledge(Done, PendingAcknowledge, bytes(std::uint32_t(delay.count())));
    std::this_thread::sleep_for(delay);

    std::unique_lock lock(m_mutex);
    m_commands.push_back(datagram);
    // Each recorded command from the controller counts as a heartbeat, even if it is rejected
    // below.
    if (caller == m_controller)
        m_lastCommand = std::chrono::steady_clock::now();
    // With an injected error, the command is recorded but not executed, so the memory stays as it
    // is.
    std::uint16_t status = nextErrorStatus.exchange(Done);
    QByteArray payload;
    if (status == Done)
        payload = execute(command, datagram.mid(8), caller, status);
    // Unlock before replying, because `takeAddress` locks the mutex again through `set`.
    lock.unlock();
    if (command == ForceIp) {
        // The command is for another camera.
        if (payload.isEmpty())
            return;
        const QHostAddress address(qFromBigEndian<std::uint32_t>(payload.constData()));
        // Reply before `takeAddress` closes the socket that received the command, if it was sent
        // to the old address.
        sendAcknowledge(Done, ForceIp + 1, {});
        if (keepsItsAddress)
            return;
        return takeAddress(address.toIPv4Address() == 0 ? m_setup.address : address);
    }
    sendAcknowledge(status, std::uint16_t(command + 1), payload);
    // The first reply has been sent already, so 3 acknowledges mean two more, 50 and 100 ms later.
    for (int i = 1; command == Discovery && i < discoveryAcknowledges && !m_isEnding; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        sendAcknowledge(status, std::uint16_t(command + 1), payload);
    }
}

std::uint16_t CameraPeer::checkAccess(std::uint16_t command, std::uint32_t address, std::uint32_t length,
                                      const Caller& caller) const {
    constexpr std::uint32_t exclusive = 1;
    // Subtracting avoids an overflow that `address + length` could have. At 0x3FFFC only 4 bytes
    // are left, so a length of 8 is rejected.
    if (address > memorySize || length > memorySize - address || address % 4 != 0 || length % 4 != 0)
        return InvalidAddress;
    const std::uint32_t privilege = number(Privilege);
    const bool isWriting = command == WriteRegister || command == WriteMemory;
    // Without control, everything is open to everybody. Otherwise the controller may do
    // everything, and others may always read who has control. They may read the rest, too, unless
    // the privilege is exclusive. With privilege 2, for example, a stranger's read succeeds and
    // its write is denied.
    const bool isOpen = privilege == 0 || caller == m_controller || (!isWriting && address == Privilege);
    return isOpen || (!isWriting && privilege != exclusive) ? Done : AccessDenied;
}

QByteArray CameraPeer::execute(std::uint16_t command, const QByteArray& payload, const Caller& caller,
                               std::uint16_t& status) {
    // Returns the 32-bit number at this index of the payload, or 0 if the payload is too short for
    // it.
    const auto field = [&payload](int index) {
        return payload.size() >= 4 * index + 4
                   ? qFromBigEndian<std::uint32_t>(payload.constData() + 4 * index)
                   : 0;
    };
    const std::uint32_t address = field(0);
    switch (command) {
    case Discovery:
        return m_memory.left(int(introduction));
    case ForceIp:
        // The payload has the MAC address of the wanted camera at byte 2 and the new IP address at
        // byte 20. An empty result tells `receiveCommand` to stay silent. Control isn't checked
        // here.
        return payload.mid(2, 6) == m_memory.mid(int(Mac), 6) ? payload.mid(20, 4) : QByteArray();
    case ReadRegister:
        status = checkAccess(command, address, 4, caller);
        return status == Done ? m_memory.mid(int(address), 4) : QByteArray();
    case ReadMemory:
        status = checkAccess(command, address, field(1), caller);
        // The reply repeats the address before the content.
        return status == Done ? payload.left(4) + m_memory.mid(int(address), int(field(1))) : QByteArray();
    case WriteRegister:
    case WriteMemory: {
        // Everything after the address is content, so both commands can share this code.
        const QByteArray content = payload.mid(4);
        status = checkAccess(command, address, std::uint32_t(content.size()), caller);
        // The packet size must be a multiple of 4 bytes.
        if (status == Done && address == StreamPacketSize && field(1) % 4 != 0)
            status = InvalidParameter;
        if (status == Done) {
            // Store first, because `takeEffect` reads the new values from the memory. It gets only
            // the start address, so a longer write triggers at most the effect of its first
            // register.
            m_memory.replace(int(address), content.size(), content);
            takeEffect(address, caller);
        }
        return bytes(1);
    }
    default:
        status = NotImplemented;
        return {};
    }
}

void CameraPeer::takeEffect(std::uint32_t address, const Caller& caller) {
    switch (address) {
    case Privilege:
        // Writing 0 gives up control, which also stops the camera. Any other value makes the
        // caller the controller; `checkAccess` has already turned away everyone else while the
        // camera is controlled.
        if (number(Privilege) == 0)
            return end(0);
        m_controller = caller;
        m_lastCommand = std::chrono::steady_clock::now();
        break;
    case AcquisitionStart:
        m_isAcquiring = true;
        break;
    case AcquisitionStop:
        // Command registers go back to 0 when they are done. `AcquisitionStart` keeps its value
        // until this stop.
        store(AcquisitionStop, 0);
        store(AcquisitionStart, 0);
        m_isAcquiring = false;
        break;
    case UserSetLoad:
        store(UserSetLoad, 0);
        // If set 1 was saved with a width of 320, loading set 0 brings back 640, and loading set 1
        // brings back 320.
        m_memory.replace(int(features), int(featuresOfUserSet), m_userSets[number(UserSetSelector)]);
        break;
    case UserSetSave:
        store(UserSetSave, 0);
        m_userSets[number(UserSetSelector)] = m_memory.mid(int(features), int(featuresOfUserSet));
        break;
    default:
        break;
    }
}

// Its images

void CameraPeer::notifyAcquisition() {
    std::unique_lock lock(m_mutex);
    const bool isAcquiring = m_isAcquiring;
    // Copy the function and call it without the lock, because `startStream` locks the mutex in
    // `get` and `set`.
    const auto act = m_onAcquisition;
    lock.unlock();
    // Only a difference from the last notified state counts, so a start and a stop within one
    // round cause no call.
    if (std::exchange(m_notifiedAcquisition, isAcquiring) != isAcquiring)
        act(isAcquiring);
}

void CameraPeer::onAcquisition(std::function<void(bool isStarted)> action) {
    const std::lock_guard lock(m_mutex);
    m_onAcquisition = std::move(action);
}

void CameraPeer::startStream() {
    constexpr int headers = 36;
    // Bits 16 to 23 of the pixel format are the bits per pixel. For 0x01080001 that is 8, so 640 x
    // 480 pixels need 307200 bytes.
    const std::uint32_t size = get(Width) * get(Height) * (get(PixelFormat) >> 16 & 0xff) / 8;
    StreamBlock block;
    block.image = QByteArray(int(size), Qt::Uninitialized);
    for (std::uint32_t at = 0; at < size; ++at)
        block.image[at] = char(at);
    // The packet size includes the headers: 1500 leaves 1464 bytes for image data. Only the lower
    // 16 bits of the register are the size.
    block.payload = int(get(StreamPacketSize) & 0xffff) - headers;
    const auto port = std::uint16_t(get(StreamPort));
    // Nothing is sent until the program has set both a port and a packet size, as both registers
    // start at 0.
    if (port == 0 || block.payload <= 0)
        return;
    // Create the sender on this thread, because this thread uses the cameras' network.
    const auto sender = std::make_shared<PacketSender>(m_address, QHostAddress(get(StreamDestination)), port,
                                                       std::uint16_t(get(StreamSourcePort)));
    set(StreamSourcePort, sender->port());
    // The previous `stopStream` has left this true, which would end the new stream, too.
    m_isStreamEnding = false;
    // The thread has its own copy of the block and shares the sender, so both outlive this method.
    // `stopStream` joins it before the camera is destroyed.
    m_stream = std::thread([this, sender, block] {
        sender->stream(block, m_setup.gigabitsPerSecond, std::numeric_limits<std::uint64_t>::max(),
                       m_isStreamEnding);
    });
}

void CameraPeer::stopStream() {
    m_isStreamEnding = true;
    // There is no thread if `startStream` gave up early or the stream was stopped before. Joining
    // also makes `m_stream` free for the next start, since assigning to a running thread would end
    // the program.
    if (m_stream.joinable())
        m_stream.join();
}
