/*
 * Tests the control channel, from the bytes of single commands to the behavior when a camera
 * answers late, rejects a command or doesn't answer at all. A `GigePort` talks over loopback to a
 * `CameraPeer`, which keeps registers in memory, records the commands and can delay or refuse its
 * replies. Rejected commands and missing responses must raise different exceptions, and only the
 * latter may count as unresponsive time. Many tests measure time, so their delays are chosen
 * relative to the port's timeouts.
 */
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/gige/gige_port.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <algorithm>

#include <unistd.h>

using namespace std::chrono_literals;
using namespace testing;

namespace {

/// Returns an address on loopback that no other test process uses.
QHostAddress ownAddress() {
    return QHostAddress(0x7f000000u | (std::uint32_t(getpid()) & 0x3fffff) << 1 | 0x800000u);
}

// The camera comes first, so it exists before the port is created and until after the port is
// destroyed.
struct GigePortTest : Test {
    CameraPeer camera{{.address = ownAddress()}};
    TestServices services;
    GigePort port{{ownAddress(), QHostAddress::LocalHost, "lo", {}}, services};
};

/// Created before all other requests in this process.
const Gvcp::Request firstRequest = Gvcp::request(Gvcp::Discovery, {});

} // namespace

TEST(Gvcp, RequestIdsStartAtOneAndSkipZero) {
    // 42 is the key, 11 the flags, 0002 the discovery command, 0000 the length of its data and
    // 0001 the ID.
    EXPECT_EQ(firstRequest.datagram.toHex(), "4211000200000001");
    std::uint16_t last = Gvcp::request(Gvcp::Discovery, {}).id;
    // 65536 requests are enough to pass the end of the 16-bit range from any starting point.
    for (int count = 0; count < 0x10000; ++count) {
        const std::uint16_t id = Gvcp::request(Gvcp::Discovery, {}).id;
        ASSERT_EQ(id, last == 0xffff ? 1 : last + 1);
        last = id;
    }
}

TEST_F(GigePortTest, SendsCommandsAsDefinedByTheStandard) {
    // The values are the characters "0123", "4567" and "89AB" in big-endian order.
    camera.set(CameraPeer::Text, 0x30313233);
    camera.set(CameraPeer::Text + 4, 0x34353637);
    camera.set(CameraPeer::Text + 8, 0x38394142);

    EXPECT_EQ(GigeRegister::read(port, GigeRegister::HeartbeatTimeout), 3000u);
    GigeRegister::write(port, GigeRegister::HeartbeatTimeout, 5000);
    char text[10];
    port.read(text, CameraPeer::Text, sizeof text);
    EXPECT_EQ(QByteArray(text, sizeof text), "0123456789");
    // The other bytes of a word stay the same.
    port.write("xyz", CameraPeer::Text + 5, 3);
    EXPECT_EQ(camera.memory(CameraPeer::Text, 12), "01234xyz89AB");

    QStringList commands;
    // Remove the IDs, because it isn't known where they start.
    for (QByteArray& command : camera.takeCommands())
        commands.append(command.replace(6, 2, {}).toHex());
    // In order: read a register, write 5000 (0x1388) to it, read memory, read the word to be
    // completed, and write it. The 10 bytes of text are requested as 12 (0x0c), because memory is
    // read in whole words.
    EXPECT_THAT(commands, ElementsAre("420100800004"
                                      "00000938",
                                      "420100820008"
                                      "0000093800001388",
                                      "420100840008"
                                      "0000a0400000000c",
                                      "420100800004"
                                      "0000a044",
                                      "420100860008"
                                      "0000a0443478797a"));
}

TEST_F(GigePortTest, ReadsAndWritesLongBlocks) {
    // The block doesn't start at a word boundary and is longer than one GVCP datagram can hold, so
    // the port has to align and split it.
    QByteArray description(3000, 0), expected = camera.memory(CameraPeer::Description + 2, 3000);
    port.read(description.data(), CameraPeer::Description + 2, 3000);
    EXPECT_EQ(description, expected);
    // Reversing gives every part new content that depends on its position, so parts in the wrong
    // place would be noticed.
    std::reverse(expected.begin(), expected.end());
    port.write(expected.constData(), CameraPeer::Description + 2, 3000);
    EXPECT_EQ(camera.memory(CameraPeer::Description + 2, 3000), expected);
}

TEST_F(GigePortTest, ReadsCorrectValuesAfterALateResponse) {
    // Longer than the default timeout, so the response arrives while later commands are running.
    // It must not be taken for the answer to one of them, and the changing widths would reveal
    // that.
    camera.nextDelay = 1200ms;
    EXPECT_THROW(GigeRegister::read(port, GigeRegister::HeartbeatTimeout), GenICam_3_1::NoResponseException);
    EXPECT_GT(port.unresponsiveTime(), 0ms);
    for (const std::uint32_t width : {100u, 200u, 300u}) {
        camera.set(CameraPeer::Width, width);
        std::uint32_t read = 0;
        port.read(&read, CameraPeer::Width, sizeof read);
        EXPECT_EQ(qFromBigEndian(read), width);
    }
    EXPECT_EQ(port.unresponsiveTime(), 0ms);
}

TEST_F(GigePortTest, UsesTheTimeoutDeclaredByTheCamera) {
    // The previous test shows that a delay of 1200 ms is too long by default. With 1500 ms
    // declared, the port must still be waiting after 1300 ms.
    camera.set(GigeRegister::PendingTimeout, 1500);
    port.readPendingTimeout();
    camera.nextDelay = 1300ms;
    EXPECT_EQ(GigeRegister::read(port, GigeRegister::HeartbeatTimeout), 3000u);
}

TEST_F(GigePortTest, KeepsWaitingAfterAPendingAcknowledge) {
    camera.nextDelay = 400ms;
    camera.sendsPendingAcknowledge = true;
    EXPECT_EQ(GigeRegister::read(port, GigeRegister::HeartbeatTimeout), 3000u);
}

TEST_F(GigePortTest, EndsAPendingWaitWhenTheCameraIsStopped) {
    using Action = void (*)(GigePort&);
    // The conversions give the lambdas one common type, which the list needs. `close` comes last,
    // because a closed port sends no more commands.
    for (const Action action : {Action([](GigePort& port) { port.endWait(); }),
                                Action([](GigePort& port) { port.setWaitForAcknowledge(false); }),
                                Action([](GigePort& port) { port.close(); })}) {
        camera.nextDelay = 2000ms;
        camera.sendsPendingAcknowledge = true;
        // Acts while the main thread is blocked in the read. The read must then end long before
        // the delay of 2000 ms is over.
        std::thread host([&] {
            std::this_thread::sleep_for(200ms);
            action(port);
        });
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_THROW(GigeRegister::read(port, GigeRegister::HeartbeatTimeout),
                     GenICam_3_1::NoResponseException);
        EXPECT_LT(std::chrono::steady_clock::now() - begin, 1s);
        host.join();
        // Lets the delayed reply pass, so that it doesn't reach into the next round.
        std::this_thread::sleep_for(2s);
    }
}

TEST_F(GigePortTest, IgnoresPendingAcknowledgesIfWaitingIsDisabled) {
    port.setWaitForAcknowledge(false);
    camera.nextDelay = 700ms;
    camera.sendsPendingAcknowledge = true;
    // The port gives up although the camera has announced a later answer. The command itself is
    // still carried out, as the last read of this test returns 5000.
    EXPECT_THROW(GigeRegister::write(port, GigeRegister::HeartbeatTimeout, 5000),
                 GenICam_3_1::NoResponseException);
    // The camera has replied, so it doesn't count as unresponsive.
    EXPECT_EQ(port.unresponsiveTime(), 0ms);
    port.setWaitForAcknowledge(true);
    // Lets the answer to the failed write arrive before the next command is delayed.
    std::this_thread::sleep_for(700ms);
    camera.nextDelay = 700ms;
    camera.sendsPendingAcknowledge = true;
    EXPECT_EQ(GigeRegister::read(port, GigeRegister::HeartbeatTimeout), 5000u);
}

/// If a camera is allowed to reply slowly, a command normally takes longer.
TEST_F(GigePortTest, FailFastShortensTheRunningCommand) {
    // With this timeout, the read would last 5 seconds, so finishing within 2 shows that the
    // running command was cut short.
    camera.set(GigeRegister::PendingTimeout, 5000);
    port.readPendingTimeout();
    camera.isUnresponsive = true;
    const auto begin = std::chrono::steady_clock::now();
    std::thread heartbeat([&] {
        EXPECT_THROW(GigeRegister::read(port, GigeRegister::HeartbeatTimeout),
                     GenICam_3_1::NoResponseException);
    });
    std::this_thread::sleep_for(100ms);
    {
        const GigePort::FailFast failFast(port);
        // Joined inside the block, because `failFast` must exist until the read has ended.
        heartbeat.join();
    }
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 2s);
}

TEST_F(GigePortTest, FailFastStillSendsLaterCommands) {
    camera.nextDelay = 1200ms;
    {
        const GigePort::FailFast failFast(port);
        // Both writes fail for the caller, but they must still be sent: the camera ends up with
        // the second value.
        for (const std::uint32_t timeout : {4000u, 5000u})
            EXPECT_THROW(GigeRegister::write(port, GigeRegister::HeartbeatTimeout, timeout),
                         GenICam_3_1::NoResponseException);
    }
    EXPECT_TRUE(waitFor([&] { return camera.get(GigeRegister::HeartbeatTimeout) == 5000; }));
}

TEST_F(GigePortTest, FailFastWaitsOnlyOnceForAnUnresponsiveCamera) {
    camera.isUnresponsive = true;
    const auto timeFailedRead = [&] {
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_THROW(GigeRegister::read(port, GigeRegister::HeartbeatTimeout),
                     GenICam_3_1::NoResponseException);
        return std::chrono::steady_clock::now() - begin;
    };
    {
        const GigePort::FailFast failFast(port);
        // The first command still gives the camera some time to answer. After it has failed, the
        // next one must give up sooner.
        EXPECT_GT(timeFailedRead(), 400ms);
        EXPECT_LT(timeFailedRead(), 400ms);
    }
    // Once `failFast` is gone and the camera answers again, commands work as before.
    camera.isUnresponsive = false;
    EXPECT_EQ(GigeRegister::read(port, GigeRegister::HeartbeatTimeout), 3000u);
}

TEST_F(GigePortTest, DistinguishesRejectionsFromMissingResponses) {
    services.beVerbose();
    camera.nextErrorStatus = 0x8001;
    EXPECT_THROW(GigeRegister::read(port, GigeRegister::HeartbeatTimeout),
                 GenICam_3_1::RequestRejectedException);
    // 81 is the code of the acknowledge for a register read (80).
    EXPECT_EQ(services.takeMessages(), QStringList{"Acknowledge Failed|Command: 81  Status: 8001"});
    EXPECT_EQ(port.unresponsiveTime(), 0ms);

    // With this kind of control by another program, writes are rejected but reads still work.
    camera.setForeignControl(2);
    EXPECT_THROW(GigeRegister::write(port, GigeRegister::HeartbeatTimeout, 1),
                 GenICam_3_1::RequestRejectedException);
    EXPECT_EQ(GigeRegister::read(port, GigeRegister::HeartbeatTimeout), 3000u);

    std::uint32_t value = 0;
    // The first address that doesn't fit into the protocol's 32 bits. It must be rejected, not
    // shortened to address 0.
    EXPECT_THROW(port.read(&value, 0x1'0000'0000, 4), GenICam_3_1::RequestRejectedException);

    // Empties the record, so that the check below sees only commands sent after closing.
    camera.takeCommands();
    port.close();
    EXPECT_THROW(port.read(&value, CameraPeer::Width, 4), GenICam_3_1::NoResponseException);
    EXPECT_THAT(camera.takeCommands(), IsEmpty());
    port.reopen();
    // Has no check of its own: if reopening hadn't worked, the exception would fail the test.
    port.read(&value, CameraPeer::Width, 4);
}
