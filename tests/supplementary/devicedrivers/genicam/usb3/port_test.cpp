/*
 * Tests the control channel below the camera classes: how reads and writes become commands, which
 * acknowledges count as answers, and which exception a failure gives. The fixture opens its own
 * port beside the manager, and the simulated camera records each command, which shows how a
 * transfer was split. The last test needs no camera and checks how a payload is divided into
 * transfers.
 */
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_port.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_transfer_layout.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device_manager.h"
#include "tests/supplementary/devicedrivers/genicam/usb3/camera_test.h"

#include <numeric>

using GenICam_3_1::NoResponseException;
using GenICam_3_1::RequestRejectedException;
using testing::ElementsAre;
using testing::FieldsAre;

class Usb3PortTest : public Usb3CameraTest {
protected:
    Usb3PortTest() {
        devices.enumerateDeviceList();
        port = std::make_unique<U3VPort>(devices.device("U3V01"));
        // Creating the port may already send commands. They are dropped, so that a test sees only
        // its own.
        device->takeCommands();
    }
    std::uint32_t readWord() {
        std::uint32_t word = 0;
        port->read(&word, SimulatedCamera::Width, sizeof word);
        return word;
    }

    USBDeviceManager devices{services};
    std::unique_ptr<U3VPort> port;
};

TEST_F(Usb3PortTest, SplitsTransfersToFitTheCamerasCommandSize) {
    constexpr std::uint16_t read = 0x0800, write = 0x0802;
    std::vector<std::uint8_t> written(2048), found(2048);
    std::iota(written.begin(), written.end(), 7);
    port->write(written.data(), 0x10000, written.size());
    // Commands and replies have at most 1024 bytes. A write's header takes 20 of them and leaves
    // 1004, a reply's takes 12 and leaves 1012. The expected pieces are the next lower multiples
    // of 16: 2048 = 992 + 992 + 64 for writing, and 1008 + 1008 + 32 for reading.
    EXPECT_THAT(device->takeCommands(),
                ElementsAre(FieldsAre(write, 0x10000, 992), FieldsAre(write, 0x103E0, 992),
                            FieldsAre(write, 0x107C0, 64)));
    port->read(found.data(), 0x10000, found.size());
    EXPECT_THAT(device->takeCommands(),
                ElementsAre(FieldsAre(read, 0x10000, 1008), FieldsAre(read, 0x103F0, 1008),
                            FieldsAre(read, 0x107E0, 32)));
    EXPECT_EQ(found, written);
}

TEST_F(Usb3PortTest, LimitsReadsToWhatACommandCanRequest) {
    constexpr std::uint32_t mebibyte = 1 << 20;
    device->set(SimulatedCamera::Technology + 0x14, mebibyte);
    // `port` was created before the limit was raised, so a new one is needed. The size in a read
    // command has 16 bits: 0x10000 would become 0, so the port must split this read despite the
    // high limit.
    U3VPort largeTransferPort(port->device());
    std::vector<std::uint8_t> found(0x10000);
    largeTransferPort.read(found.data(), SimulatedCamera::Description, found.size());
    EXPECT_EQ(found[0], '<');
}

TEST_F(Usb3PortTest, WaitsForPendingAndSkipsLateAcknowledges) {
    device->pendingAcknowledges = 12;
    device->lateAcknowledges = 2;
    EXPECT_EQ(readWord(), width);
    // With 8 late replies, the port gives up before it reaches the right one. The unread replies
    // stay queued for the next read, which must skip them.
    device->lateAcknowledges = 8;
    EXPECT_THROW(readWord(), NoResponseException);
    // Late replies to the previous command aren't used for this one.
    EXPECT_EQ(readWord(), width);
}

TEST_F(Usb3PortTest, DistinguishesRejectionFromDisconnection) {
    device->rejectsCommands = true;
    EXPECT_THROW(readWord(), RequestRejectedException);
    EXPECT_THROW(port->write("abcd", SimulatedCamera::Memory, 4), RequestRejectedException);
    device->rejectsCommands = false;
    EXPECT_EQ(readWord(), width);
    bus().unplug(device);
    EXPECT_THROW(readWord(), NoResponseException);
    bus().plug(device);
    // Plugging in again doesn't revive the port, which belongs to the connection that ended.
    EXPECT_THROW(readWord(), NoResponseException);
}

TEST_F(Usb3PortTest, WorksWhileOtherProgramsSearchForCameras) {
    USBDeviceManager otherProgram(services);
    std::atomic<bool> isEnding = false;
    std::thread searches([&] {
        while (!isEnding)
            EXPECT_EQ(USBDeviceManager(services).enumerateDeviceList(), QStringList("U3V01"));
    });
    for (int count = 0; count < 500; ++count)
        ASSERT_EQ(readWord(), width);
    isEnding = true;
    searches.join();
}

TEST(U3VTransferLayout, SplitsThePayloadIntoTransfers) {
    // 15 transfers of 65536 bytes hold 983,040. The remaining 16,960 are rounded up to a multiple
    // of 512, which is 34 * 512 = 17,408.
    const auto layout = U3VTransferLayout::forPayload(1'000'000, 65536, 512);
    EXPECT_EQ(layout.transferSize, 65536);
    EXPECT_EQ(layout.transferCount, 15);
    EXPECT_EQ(layout.finalSize1, 17408);
    EXPECT_EQ(layout.finalSize2, 0);
    // The payload is a single transfer if no size was set, or if the payload is smaller than it.
    for (std::uint32_t maxTransferSize : {0u, 2'000'000u}) {
        const auto one = U3VTransferLayout::forPayload(1'000'000, maxTransferSize, 512);
        EXPECT_EQ(one.transferCount, 0);
        // 1,000,000 / 512 is a little more than 1953, so the size is 1954 * 512.
        EXPECT_EQ(one.finalSize1, 1'000'448);
    }
}
