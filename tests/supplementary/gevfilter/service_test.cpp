#include "supplementary/gevfilter/file_handle.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"
#include "tests/supplementary/gevfilter/filter_client.h"
#include "tests/supplementary/gevfilter/service/filter_service.h"
#include "tests/supplementary/gevfilter/service/filter_socket.h"

#include <gmock/gmock.h>

#include <csignal>
#include <cstring>
#include <fstream>
#include <functional>
#include <list>
#include <optional>
#include <thread>
#include <vector>

#include <arpa/inet.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace PacketFilter;
using namespace testing;

namespace {

constexpr char here[] = "10.78.1.1", camera[] = "10.78.1.3";
constexpr std::uint16_t port = 5000, markerPort = 5999;
constexpr std::uint32_t markerRing = 31, all = 10 << 20;

std::string utf16(const std::u16string& name) {
    return std::string(reinterpret_cast<const char*>(name.data()), 2 * name.size());
}
const std::string cam = utf16(u"cam"), cam10 = utf16(u"cam10");

template <typename Record>
std::string named(Record record, const std::string& name) {
    record.nameLength = std::uint32_t(name.size());
    return std::string(reinterpret_cast<const char*>(&record), sizeof record) + name;
}
std::string onRing(std::uint32_t ring, std::uint32_t value = 0, const std::string& name = cam) {
    return named(RingRequest{value, ring, 0}, name);
}
std::string entry(std::uint32_t ring, std::uint16_t destinationPort = 0, const std::string& name = cam,
                  const char* from = camera, const char* to = here) {
    return named(FilterEntry{inet_addr(from), inet_addr(to), 0, destinationPort, ring, 0}, name);
}

/// Returns the sizes of the datagrams in `records`.
std::vector<std::uint32_t> sizes(const std::string& records) {
    std::vector<std::uint32_t> result;
    for (std::size_t at = 0; at < records.size(); at += sizeof(std::uint32_t) + result.back())
        std::memcpy(&result.emplace_back(), &records[at], sizeof(std::uint32_t));
    return result;
}

/// Has two adapters, each with its own cable to the cameras.
class PacketFilterServiceTest : public Test {
protected:
    static void SetUpTestSuite() {
        const CameraNetwork& network = *CameraNetwork::instance();
        const std::string process = std::to_string(getpid());
        const auto makeCable = [&](const std::string& name, int number) {
            const std::string n = std::to_string(number), subnet = "10.78." + n;
            return network.runAtCameraSide(("ip link add p" + name + " mtu 65535 type veth peer name " +
                                            name + " address 02:00:00:00:00:0" + n + " mtu 65535 netns " +
                                            process + " && ip address add " + subnet + ".3/24 dev p" + name +
                                            " && ip address add " + subnet + ".4/24 dev p" + name +
                                            " && ip link set p" + name + " up && ip neigh add " + subnet +
                                            ".1 lladdr 02:00:00:00:00:0" + n + " dev p" + name)
                                               .c_str()) &&
                   std::system(
                       ("ip address add " + subnet + ".1/24 dev " + name + " && ip link set " + name + " up")
                           .c_str()) == 0;
        };
        isPossible = network.problem().isEmpty() && std::system("ip link delete ve0") == 0 &&
                     makeCable("cam", 1) && makeCable("cam10", 2) && makeSocketFolder();
    }
    void SetUp() override {
        if (!isPossible)
            GTEST_SKIP() << "Not tested: this machine allows no networks or folders of one's own.";
        service.emplace();
        client.emplace();
        for (const std::uint16_t each : {port, std::uint16_t(port + 1), markerPort})
            ASSERT_TRUE(openPort(each));
    }
    void TearDown() override {
        client.reset();
        EXPECT_TRUE(!service || service->end() == 0);
    }

    /// Opens a UDP port. Otherwise, senders get an error, and the filter stores nothing for this program.
    bool openPort(std::uint16_t number, const char* address = here, const std::string& adapter = {}) {
        constexpr int takesAnyAddress = 1;
        sockaddr_in endpoint{};
        endpoint.sin_family = AF_INET;
        endpoint.sin_port = htons(number);
        endpoint.sin_addr.s_addr = inet_addr(address);
        const int handle = listeners.emplace_back(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)).number();
        return setsockopt(handle, IPPROTO_IP, IP_FREEBIND, &takesAnyAddress, sizeof takesAnyAddress) == 0 &&
               setsockopt(handle, SOL_SOCKET, SO_BINDTODEVICE, adapter.data(), socklen_t(adapter.size())) ==
                   0 &&
               bind(handle, reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint) == 0;
    }

    void allocate(std::uint32_t ring, std::uint32_t mebibytes, const std::string& name = cam) {
        ASSERT_EQ(client->request(AllocateRing, onRing(ring, mebibytes, name)).status, Success);
    }
    void listen(std::uint32_t ring, std::uint32_t mebibytes, std::uint16_t destinationPort = port) {
        allocate(ring, mebibytes);
        ASSERT_EQ(client->request(AddFilter, entry(ring, destinationPort)).status, Success);
    }
    std::string read(std::uint32_t ring, std::uint32_t maxSize = all) {
        return client->request(Read, onRing(ring, maxSize), maxSize).output;
    }

    static bool waitFor(const std::function<bool()>& condition) {
        for (int i = 0; i < 2000 && !condition(); ++i)
            usleep(10'000);
        return condition();
    }
    static void atCameraSide(const std::function<void()>& function) {
        std::thread([&] {
            CameraNetwork::instance()->enterCameraSide();
            function();
        }).join();
    }
    static void send(int count, int size, std::uint16_t to = port, const char* from = camera) {
        atCameraSide([&] {
            PacketSender(QHostAddress(from), QHostAddress(here), to)
                .send(Packets(std::size_t(count), QByteArray(size, 'x')));
        });
    }
    /// Sends a datagram with the tag of a virtual network in its frame, or with options in its header. These
    /// parameters are hexadecimal.
    static void sendFrame(const QByteArray& tag, const QByteArray& header, const QByteArray& options,
                          int size) {
        const auto number = [](int value) { return QByteArray::number(0x10000 + value, 16).mid(1); };
        const QByteArray frame = QByteArray::fromHex(
            "020000000001"
            "020000000009" +
            tag + "0800" + header + "00" + number(28 + options.size() / 2 + size) +
            "0000"
            "0000"
            "4011"
            "0000"
            "0a4e0103"
            "0a4e0101" +
            options + "0001" + number(port) + number(8 + size) + "0000" + QByteArray(2 * size, 'f'));
        atCameraSide([&] {
            const int handle = socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC, 0);
            sockaddr_ll endpoint{};
            endpoint.sll_family = AF_PACKET;
            endpoint.sll_ifindex = int(if_nametoindex("pcam"));
            EXPECT_EQ(sendto(handle, frame.constData(), std::size_t(frame.size()), 0,
                             reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint),
                      frame.size());
            close(handle);
        });
    }
    /// Waits until the service has received everything that was sent.
    void waitForService() {
        listen(markerRing, 1, markerPort);
        send(1, 1, markerPort);
        ASSERT_EQ(client->request(Wait, onRing(markerRing, 1)).status, Success);
        client->request(AllocateRing, onRing(markerRing));
    }

    /// Sets how much memory a filter may use. On newer systems, each network has its own limit.
    static void grantFilters(int bytes) { std::ofstream("/proc/sys/net/core/optmem_max") << bytes; }
    /// The limit on many systems
    static constexpr int usualGrant = 20480;

    static inline bool isPossible = false;
    std::optional<FilterService> service;
    std::optional<FilterClient> client;
    std::list<FileHandle> listeners;
};

} // namespace

TEST_F(PacketFilterServiceTest, DropsDatagramsThatDoNotFitIntoTheRing) {
    listen(0, 1);
    send(1045, 1000);
    waitForService();
    EXPECT_THAT(read(0, 1500), AllOf(SizeIs(1500), StartsWith(std::string("\xE8\x03\0\0x", 5))));
    EXPECT_THAT(read(0), SizeIs(1'046'676));
    EXPECT_THAT(read(0), IsEmpty());

    // The last datagram would fill the ring completely. The ring would then look empty.
    send(32, 32'764);
    waitForService();
    EXPECT_EQ(sizes(read(0)), std::vector<std::uint32_t>(31, 32'764));
}

TEST_F(PacketFilterServiceTest, ListsAdaptersAndSeparatesTheirDatagrams) {
    const std::string names("\x0A\0c\0a\0m\0001\0000\0\x06\0c\0a\0m\0", 20);
    for (const std::uint32_t code : {ListInstances, ListSecondNames})
        EXPECT_EQ(client->request(code, std::string(4096, '\0'), 4096).output, names);
    EXPECT_EQ(client->request(ListMacAddresses, {}, 4096).output,
              std::string("\6\0\2\0\0\0\0\2\6\0\2\0\0\0\0\1", 16));
    // The second record doesn't fit.
    const FilterClient::Response cut = client->request(ListInstances, {}, 14);
    EXPECT_EQ(cut.status, BufferTooSmall);
    EXPECT_EQ(cut.length, 20u);
    EXPECT_EQ(cut.output, names.substr(0, 12) + std::string(2, '\0'));

    allocate(0, 1, cam10);
    client->request(AddFilter, entry(0, port, cam10));
    send(1, 10);
    waitForService();
    EXPECT_THAT(client->request(Read, onRing(0, all, cam10), all).output, IsEmpty());
}

TEST_F(PacketFilterServiceTest, StoresOnlyDatagramsThatMatchAFilter) {
    listen(0, 1);
    listen(1, 1, port + 1);
    ASSERT_TRUE(openPort(port + 2, camera));
    allocate(2, 1);
    ASSERT_EQ(client->request(AddFilter, entry(2, port + 2, cam, here, camera)).status, Success);
    send(1, 10);
    send(1, 20, port + 1);
    send(1, 30, port, "10.78.1.4");
    send(1, 0);
    // In fragments
    const CameraNetwork& network = *CameraNetwork::instance();
    ASSERT_TRUE(network.runAtCameraSide("ip link set pcam mtu 1500"));
    send(1, 4000);
    ASSERT_TRUE(network.runAtCameraSide("ip link set pcam mtu 65535"));
    sendFrame("", "45", "", 40);
    sendFrame("81000005", "45", "", 50);
    sendFrame("", "46", "01010101", 60);
    // A packet sent by this computer
    PacketSender(QHostAddress(here), QHostAddress(camera), port + 2).send({"answer"});
    waitForService();
    EXPECT_THAT(sizes(read(0)), ElementsAre(10, 40));
    EXPECT_THAT(sizes(read(1)), ElementsAre(20));
    EXPECT_THAT(read(2), IsEmpty());

    client->request(RemoveFilters, entry(0));
    send(1, 60);
    send(1, 70, port + 1);
    waitForService();
    EXPECT_THAT(read(0), IsEmpty());
    EXPECT_THAT(sizes(read(1)), ElementsAre(70));
}

TEST_F(PacketFilterServiceTest, DeliversOnlyDatagramsForTheUsersOwnSockets) {
    constexpr std::uint16_t theirs = port + 7;
    // If there are no other users in this namespace, the port stays closed, which must be rejected, too.
    if (seteuid(65534) == 0) {
        ASSERT_TRUE(openPort(theirs));
        ASSERT_EQ(seteuid(0), 0);
    }
    constexpr std::uint16_t everywhere = port + 8;
    ASSERT_TRUE(openPort(everywhere, "0.0.0.0"));
    allocate(0, 1);
    for (const std::uint16_t rejectedPort : {theirs, everywhere, std::uint16_t(0)})
        EXPECT_EQ(client->request(AddFilter, entry(0, rejectedPort)).status, InvalidParameter);
    ASSERT_EQ(client->request(AddFilter, entry(0, port)).status, Success);
    send(1, 10, theirs);
    send(1, 20);
    waitForService();
    EXPECT_THAT(sizes(read(0)), ElementsAre(20));

    // Datagrams that arrived before an entry was added may have been meant for the port's previous owner.
    allocate(1, 1);
    send(1, 30);
    ASSERT_EQ(client->request(AddFilter, entry(1, port)).status, Success);
    waitForService();
    EXPECT_THAT(sizes(read(0)), ElementsAre(30));
    EXPECT_THAT(read(1), IsEmpty());

    // Another socket can get the port now, but only by requesting it at this address.
    listeners.pop_front();
    EXPECT_FALSE(openPort(port, "0.0.0.0"));
    ASSERT_TRUE(openPort(port));
    send(1, 40);
    waitForService();
    EXPECT_THAT(read(0), IsEmpty());
    ASSERT_EQ(client->request(AddFilter, entry(0, port)).status, Success);
    send(1, 50);
    waitForService();
    EXPECT_THAT(sizes(read(0)), ElementsAre(50));
}

TEST_F(PacketFilterServiceTest, ReservesAPortOnlyOnItsAdapter) {
    constexpr std::uint16_t shared = port + 9;
    ASSERT_TRUE(openPort(shared, here, "cam"));
    // Other programs can't prevent an entry by using the port at a loopback address or another adapter.
    ASSERT_TRUE(openPort(shared, "127.255.255.254"));
    listen(0, 1, shared);
    listeners.pop_back();
    EXPECT_TRUE(openPort(shared, "0.0.0.0", "cam10"));
    listen(1, 1, shared);
}

TEST_F(PacketFilterServiceTest, DeliversMulticastDatagramsToAnyUser) {
    constexpr char group[] = "239.1.2.3";
    ASSERT_TRUE(CameraNetwork::instance()->runAtCameraSide("ip route replace 239.0.0.0/8 dev pcam"));
    allocate(0, 1);
    ASSERT_EQ(client->request(AddFilter, entry(0, port, cam, camera, group)).status, Success);
    atCameraSide([&] { PacketSender(QHostAddress(camera), QHostAddress(group), port).send({"picture"}); });
    waitForService();
    EXPECT_THAT(sizes(read(0)), ElementsAre(7));
}

TEST_F(PacketFilterServiceTest, LimitsResourcesPerUser) {
    grantFilters(usualGrant);
    allocate(0, 1);
    for (std::uint16_t i = 1; i <= maxEntriesPerUser + 1; ++i) {
        ASSERT_TRUE(i == 1 || openPort(port + i));
        EXPECT_EQ(client->request(AddFilter, entry(0, port + i)).status,
                  i <= maxEntriesPerUser ? Success : InsufficientResources);
    }
    send(1, 49, port + 49);
    send(1, 48, port + 48);
    client->request(Wait, onRing(0, 1));
    EXPECT_THAT(sizes(read(0)), ElementsAre(48));

    for (std::uint32_t ring = 0; ring <= maxRingsPerUser; ++ring)
        EXPECT_EQ(client->request(AllocateRing, onRing(ring, 1)).status,
                  ring < maxRingsPerUser ? Success : InsufficientResources);
    const std::uint32_t left = maxMebibytesPerUser - maxRingsPerUser;
    for (const std::uint32_t tooMuch : {1, 0})
        EXPECT_EQ(client->request(AllocateRing, onRing(0, left + 1 + tooMuch)).status,
                  tooMuch ? InsufficientResources : Success);

    std::list<FilterClient> connections(maxConnectionsPerUser - 1);
    EXPECT_EQ(connections.back().request(0).status, Success);
    EXPECT_THROW(FilterClient().request(0), std::system_error);
    connections.pop_back();
    EXPECT_TRUE(waitFor([] {
        try {
            return FilterClient().request(0).status == Success;
        } catch (const std::system_error&) {
            return false;
        }
    }));
}

TEST_F(PacketFilterServiceTest, RemovesFiltersEvenIfTheKernelRejectsTheUpdate) {
    listen(0, 1);
    listen(1, 1, port + 1);
    grantFilters(1);
    client->request(RemoveFilters, entry(0));
    grantFilters(usualGrant);
    send(1, 10);
    send(1, 20, port + 1);
    waitForService();
    EXPECT_THAT(read(0), IsEmpty());
    EXPECT_THAT(sizes(read(1)), ElementsAre(20));
}

TEST_F(PacketFilterServiceTest, EndsAWaitWhenDataArrivesOrTheRingIsFreed) {
    constexpr int size = 60'000, untilHalf = (1 << 20) / (size + 4);
    listen(0, 2);
    std::optional<FilterClient> waiting(std::in_place);
    // Wait for more data than the ring can hold
    waiting->send(Wait, onRing(0, 8 << 20));
    send(untilHalf, size);
    waitForService();
    EXPECT_FALSE(waiting->hasResponse());
    // Only one client can wait at a time.
    EXPECT_EQ(client->request(Wait, onRing(0, 8 << 20)).status, Success);
    send(1, size);
    EXPECT_EQ(waiting->receiveResponse().status, Success);
    read(0);

    waiting->send(Wait, onRing(0, 1));
    waitForService();
    client->request(ReleaseWait, onRing(0));
    EXPECT_EQ(waiting->receiveResponse().status, Success);

    waiting->send(Wait, onRing(0, 1));
    waitForService();
    waiting.emplace();
    waitForService();
    waiting->send(Wait, onRing(0, 1));
    waitForService();
    EXPECT_FALSE(waiting->hasResponse());
    client->request(AllocateRing, onRing(0));
    EXPECT_EQ(waiting->receiveResponse().status, Success);
    EXPECT_EQ(waiting->request(Wait, onRing(0, 1)).status, InvalidParameter);
}

TEST_F(PacketFilterServiceTest, ReservesARingForItsProcessUntilItExits) {
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t other = fork();
    ASSERT_NE(other, -1); // `kill` would end all processes
    if (other == 0) {
        FilterClient theirs;
        theirs.request(AllocateRing, onRing(0, 1));
        theirs.request(AddFilter, entry(0, port));
        if (write(ready[1], "", 1) == 1)
            pause();
        _exit(1);
    }
    char byte;
    ASSERT_EQ(::read(ready[0], &byte, 1), 1);
    const auto freeRing = [this] { return client->request(FindFreeRing, onRing(0), 4).output[0]; };
    EXPECT_EQ(freeRing(), 1);
    EXPECT_EQ(client->request(AllocateRing, onRing(0)).status, InsufficientResources);
    EXPECT_EQ(client->request(AllocateRing, onRing(0, 1)).status, InsufficientResources);
    EXPECT_EQ(client->request(AddFilter, entry(0)).status, InvalidParameter);
    EXPECT_EQ(client->request(Wait, onRing(0)).status, InvalidParameter);
    client->request(RemoveFilters, entry(0));
    listen(1, 1);
    send(2, 10);
    waitForService();
    EXPECT_THAT(read(0), IsEmpty());
    EXPECT_THAT(sizes(read(1)), ElementsAre(10, 10));
    client->request(ClearRings, cam);
    EXPECT_EQ(freeRing(), 1);

    listen(1, 1);
    send(1, 20);
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    EXPECT_TRUE(waitFor([&] { return freeRing() == 0; }));
    send(1, 30);
    waitForService();
    EXPECT_THAT(sizes(read(1)), ElementsAre(20, 30));
    close(ready[0]);
    close(ready[1]);
}

TEST_F(PacketFilterServiceTest, ServesOtherClientsWhileOneReadsSlowly) {
    constexpr int size = 60'000, count = 100;
    listen(0, 16);
    send(count, size);
    waitForService();
    FilterClient slow;
    slow.send(Read, onRing(0, all), all);
    ASSERT_TRUE(waitFor([&] { return slow.hasResponse(); }));
    // While one client is reading from a ring, others get nothing from it.
    EXPECT_THAT(read(0), IsEmpty());
    listen(1, 1);
    send(3, 10);
    waitForService();
    EXPECT_THAT(sizes(read(1)), ElementsAre(10, 10, 10));
    EXPECT_EQ(sizes(slow.receiveResponse().output), std::vector<std::uint32_t>(count, size));
    EXPECT_THAT(sizes(read(0)), ElementsAre(10, 10, 10));
}

TEST_F(PacketFilterServiceTest, SurvivesInvalidRequests) {
    for (const std::uint32_t mebibytes : {1025u, 4096u, 0xFFFFFFFFu})
        EXPECT_EQ(client->request(AllocateRing, onRing(0, mebibytes)).status, InsufficientResources);
    listen(0, 1);
    const std::string unknown = onRing(0, 1, utf16(u"ca")), farRing = onRing(ringCount, 1);
    std::string longName = onRing(0, 1);
    std::memset(&longName[8], 0xFF, 4);
    for (const std::string& input : {std::string(), std::string(11, '\xFF'), unknown, farRing, longName})
        for (std::uint32_t code = ClearRings; code <= ReleaseWait + 4; code += 4)
            EXPECT_THAT(client->request(code, input, 3).output, SizeIs(Le(3u)));
    send(1, 10);
    waitForService();
    EXPECT_THAT(sizes(read(0)), ElementsAre(10));

    FilterClient wild;
    EXPECT_THROW(wild.request(Read, std::string(100'000, 'x')), std::system_error);
    EXPECT_EQ(client->request(0).status, Success);
}
