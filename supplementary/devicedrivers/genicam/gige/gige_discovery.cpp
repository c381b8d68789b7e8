/*
 * Finds cameras by broadcasting a GVCP request on each usable network interface, and can give a
 * camera another IP address by the same kind of broadcast. A search creates one `Listener` per
 * interface and polls all their sockets together until a deadline. Each listener decodes the
 * replies and adds how the camera is connected, then hands them to a callback that merges them by
 * MAC address and may move the deadline. The functions keep no state between calls.
 */
#include "supplementary/devicedrivers/genicam/gige/gige_discovery.h"

#include "supplementary/devicedrivers/genicam/gige/datagram_socket.h"
#include "supplementary/devicedrivers/genicam/gige/gvcp.h"

#include <QDataStream>
#include <QNetworkInterface>
#include <QStringList>

#include <algorithm>
#include <array>
#include <chrono>
#include <system_error>
#include <vector>

#include <poll.h>

using std::chrono::milliseconds;

namespace {

// In a quick search, `idleTimeout` is the time to wait for another new camera, and
// `quickSearchTimeout` limits the whole search.
constexpr milliseconds idleTimeout{100}, quickSearchTimeout{2000};
/// Cameras may wait up to a second before they respond. The rest is for the network.
constexpr milliseconds searchTimeout{1100};

// The search depends on broadcasts to other devices, which loopback and point-to-point interfaces
// don't offer.
bool isUsable(const QNetworkInterface& interface) {
    const auto flags = interface.flags();
    return interface.isValid() && flags.testFlag(QNetworkInterface::IsRunning) &&
           !flags.testFlag(QNetworkInterface::IsLoopBack) &&
           !flags.testFlag(QNetworkInterface::IsPointToPoint);
}

/// Searches for cameras on one network interface.
class Listener {
public:
    Listener(const QNetworkInterface& interface, const Gvcp::Request& search)
        : m_interface(interface), m_socket(interface.name()) {
        for (const QNetworkAddressEntry& entry : interface.addressEntries())
            if (entry.ip().protocol() == QAbstractSocket::IPv4Protocol && !entry.ip().isNull())
                m_addresses.append(entry);
        // Firewalls may be configured for this port. Bind the socket to any address, otherwise it wouldn't
        // receive broadcasts.
        constexpr std::uint16_t usualPort = 50001;
        // The system refuses to send broadcasts from a socket without this permission. If the
        // usual port is taken, port 0 below lets the system choose a free one.
        m_socket.allowBroadcast();
        if (!m_socket.bind(QHostAddress::AnyIPv4, usualPort))
            m_socket.bind(QHostAddress::AnyIPv4, 0);
        // Search from each address of the interface, because a camera may be unable to reply to an address
        // outside its own network.
        for (const QNetworkAddressEntry& entry : m_addresses)
            m_socket.send(search.datagram, QHostAddress::Broadcast, Gvcp::cameraPort, entry.ip());
        if (m_addresses.isEmpty())
            m_socket.send(search.datagram, QHostAddress::Broadcast, Gvcp::cameraPort);
    }

    int handle() const { return m_socket.handle(); }

    // Empties the socket and passes each valid reply to `take`. Datagrams that don't answer
    // `search`, or whose payload is too short, are skipped without ending the loop.
    template <typename Take>
    void receive(const Gvcp::Request& search, Take take) {
        for (;;) {
            // An empty result means that nothing is left to read. Returning then loses nothing,
            // because `poll` reports the socket again as long as it holds data.
            const QByteArray datagram = m_socket.receive({});
            if (datagram.isEmpty())
                return;
            const std::optional<Gvcp::Acknowledge> acknowledge = Gvcp::parseAcknowledge(search, datagram);
            if (std::optional<gige_device_info_t> camera =
                    acknowledge ? parseDiscoveryAck(acknowledge->payload) : std::nullopt) {
                addInterface(*camera);
                take(*camera);
            }
        }
    }

private:
    // Looks for an address of this interface whose subnet contains the camera. With a prefix
    // length of 24, for example, the first three octets must agree. Without a match, the camera
    // counts as unreachable, but still gets the interface's first address. `interfaceAddress` thus
    // stays null only if the interface has no IPv4 address, which `GigeCameraManager` reports to
    // the user.
    void addInterface(gige_device_info_t& camera) const {
        const auto shared =
            std::find_if(m_addresses.begin(), m_addresses.end(), [&](const QNetworkAddressEntry& entry) {
                return camera.connection.camera.isInSubnet(entry.ip(), entry.prefixLength());
            });
        camera.isReachable = shared != m_addresses.end();
        // An interface that is connected only to a camera often has no IP address.
        if (!m_addresses.isEmpty())
            camera.connection.interfaceAddress = (camera.isReachable ? *shared : m_addresses.first()).ip();
        camera.connection.interfaceName = m_interface.name();
        camera.connection.interfaceHardwareAddress = m_interface.hardwareAddress();
        camera.connection.interfaceIndex = m_interface.index();
    }

    const QNetworkInterface m_interface;
    QList<QNetworkAddressEntry> m_addresses;
    DatagramSocket m_socket;
};

} // namespace

namespace GigeDiscovery {

// Returns the cameras by MAC address. `isWanted` is called only for reachable cameras, possibly
// several times for the same one, and ends the search by returning true.
std::map<std::uint64_t, gige_device_info_t>
findCameras(bool skipsSlowCameras, const std::function<bool(const gige_device_info_t&)>& isWanted) {
    const Gvcp::Request search = Gvcp::request(Gvcp::Discovery, {});
    std::vector<Listener> listeners;
    std::vector<pollfd> readable;
    for (const QNetworkInterface& interface : QNetworkInterface::allInterfaces()) {
        if (!isUsable(interface))
            continue;
        try {
            listeners.emplace_back(interface, search);
            // The handle is stored separately, while `listeners` may move its elements as it
            // grows. Moving a `Listener` must therefore keep its socket's handle. If the
            // constructor throws, neither vector gets an entry.
            readable.push_back({listeners.back().handle(), POLLIN, 0});
        } catch (const std::system_error&) {
            // The interface has been removed in the meantime.
        }
    }

    std::map<std::uint64_t, gige_device_info_t> cameras;
    const auto begin = DatagramSocket::Clock::now();
    auto end = begin + (skipsSlowCameras ? idleTimeout : searchTimeout);
    // In a quick search, a new camera after 80 ms moves the end to 180 ms. One after 1950 ms moves
    // it only to 2000 ms, because of the overall limit. The full search has a fixed end.
    const auto take = [&](const gige_device_info_t& camera) {
        const auto [entry, isNew] = cameras.try_emplace(camera.key, camera);
        // Repeated replies from the same camera don't extend the search.
        if (isNew && skipsSlowCameras)
            end = std::min(DatagramSocket::Clock::now() + idleTimeout, begin + quickSearchTimeout);
        gige_device_info_t& known = entry->second;
        // If several interfaces find the same camera, use one through which it can be reached.
        if (!known.isReachable)
            known = camera;
        // An end in the past makes the loop below stop before it polls again.
        if (known.isReachable && isWanted(known))
            end = begin;
    };
    for (;;) {
        // Rounded up, because 0.4 ms would otherwise become 0 and end the search early. Only a
        // result of 0 from `poll` means that the time is over. After an error, such as an
        // interruption by a signal, the loop continues until the deadline. Without any usable
        // interface, `poll` simply waits for the remaining time.
        const auto left = std::chrono::ceil<milliseconds>(end - DatagramSocket::Clock::now());
        // Other datagrams to these ports don't extend the search either.
        if (left.count() <= 0 || poll(readable.data(), readable.size(), int(left.count())) == 0)
            break;
        for (Listener& listener : listeners)
            listener.receive(search, take);
    }
    return cameras;
}

// Broadcasts the new address, because the camera may be unreachable at its current one. The MAC
// address in the payload selects the camera. The reply isn't evaluated, so a normal return doesn't
// prove that the camera has accepted the address.
void forceAddress(const gige_device_info_t& camera, const QHostAddress& address, const QHostAddress& subnet) {
    constexpr std::size_t gap = 12;
    QByteArray payload;
    QDataStream fields(&payload, QIODevice::WriteOnly);
    const auto skip = [&](std::size_t bytes) { fields.writeRawData(QByteArray(int(bytes), 0), int(bytes)); };
    // `QDataStream` writes big-endian by default, which is the network's byte order. The MAC
    // address fills the lower six of these eight bytes, so the first two are zero. The whole
    // payload has 56 bytes.
    fields << quint64(camera.key);
    skip(gap);
    fields << address.toIPv4Address();
    skip(gap);
    fields << subnet.toIPv4Address();
    skip(gap);
    fields << camera.gateway.toIPv4Address();

    const Gvcp::Request request = Gvcp::request(Gvcp::ForceIp, payload);
    DatagramSocket socket(camera.connection.interfaceName);
    socket.allowBroadcast();
    socket.bind(QHostAddress::AnyIPv4, 0);
    socket.send(request.datagram, QHostAddress::Broadcast, Gvcp::cameraPort);
    // Some cameras accept their new address without replying.
    socket.receive(DatagramSocket::Clock::now() + idleTimeout);
}

} // namespace GigeDiscovery

// Reads the fields strictly in the order of the payload, so each skipped length matters for
// everything after it.
std::optional<gige_device_info_t> parseDiscoveryAck(const QByteArray& payload) {
    constexpr int size = 248, manufacturerLength = 32, modelLength = 32, versionLength = 32,
                  informationLength = 48, serialLength = 16;
    // Checked once here, so that no read below can run past the end. The fields up to the serial
    // number take 232 bytes, and the last 16 aren't used.
    if (payload.size() < size)
        return {};
    gige_device_info_t camera;
    QDataStream fields(payload);
    const auto address = [&fields] {
        std::uint32_t value = 0;
        fields >> value;
        return QHostAddress(value);
    };
    // The conversion stops at the first null character, which removes the padding. Text that fills
    // its whole field also ends correctly, because `QByteArray` keeps a null character after its
    // data.
    const auto text = [&fields](int length) {
        QByteArray characters(length, 0);
        fields.readRawData(characters.data(), length);
        return QString::fromLatin1(characters.constData());
    };
    constexpr int modeSize = 4, reservedAndOptions = 8, gap = 12;
    std::uint16_t reserved = 0, macHigh = 0;
    std::uint32_t macLow = 0;
    fields >> camera.versionMajor >> camera.versionMinor;
    fields.skipRawData(modeSize);
    fields >> reserved >> macHigh >> macLow;
    // Widen the upper part before shifting, because shifting a 32-bit integer by 32 is undefined.
    // An upper part of 1 and a lower part of 2 give 4294967298.
    camera.key = std::uint64_t(macHigh) << 32 | macLow;
    fields.skipRawData(reservedAndOptions + gap);
    camera.connection.camera = address();
    fields.skipRawData(gap);
    camera.subnet = address();
    fields.skipRawData(gap);
    camera.gateway = address();
    camera.manufacturer = text(manufacturerLength);
    camera.model = text(modelLength);
    camera.deviceVersion = text(versionLength);
    fields.skipRawData(informationLength);
    camera.serial = text(serialLength);
    return camera;
}

// Starts with the highest of the six octets. They are lowercase hexadecimal without leading zeros,
// so the key 258 becomes "0:0:0:0:1:2".
QString macAddressText(std::uint64_t key) {
    QStringList octets;
    for (int shift = 40; shift >= 0; shift -= 8)
        octets.append(QString::number(key >> shift & 0xff, 16));
    return octets.join(':');
}
