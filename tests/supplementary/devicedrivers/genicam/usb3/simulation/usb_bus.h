#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include <libusb.h>

/// One device of the simulated bus, as its class of devices makes it.
class UsbFunction {
public:
    static constexpr std::uint8_t controlOut = 0x01, controlIn = 0x81, eventIn = 0x82, streamIn = 0x83;

    virtual ~UsbFunction() = default;

    // Called by the bus, which holds its mutex. Both return bytes or a `libusb_error`.
    virtual int takeCommand(const std::uint8_t* bytes, int length) = 0;
    virtual int writeResponse(std::uint8_t* bytes, int length) = 0;
    /// Of the stream's endpoint, after it was halted.
    virtual void haltCleared() = 0;
    virtual void unplugged() = 0;

    std::uint16_t usbVersion = 0x0300;
    bool mayBeOpened = true;
    bool isHalted = false;
    /// Queued by the host, oldest first.
    std::deque<libusb_transfer*> streamQueue, eventQueue;
};

/// The USB ports of a simulated computer, for tests of USB3 Vision. Cameras can be plugged in and unplugged.
/// The library with this class defines the libusb functions that the program uses, and is loaded before
/// libusb itself. plugged_in.cpp explains how to start the program with it. One mutex protects everything.
class UsbBus {
public:
    struct Socket {
        std::shared_ptr<UsbFunction> function;
        std::uint8_t address;
        /// Interfaces in use, by handle.
        std::vector<std::pair<int, libusb_device_handle*>> claims;
    };

    /// Each time under another address.
    void plug(const std::shared_ptr<UsbFunction>& function);
    void unplug(const std::shared_ptr<UsbFunction>& function);

    // With the mutex held

    /// Tells the end of a transfer to its context.
    void complete(libusb_transfer* transfer, libusb_transfer_status status, int length);

    std::mutex mutex;
    std::condition_variable changed;
    // Guarded by `mutex`.
    std::vector<std::shared_ptr<Socket>> sockets;
    /// Bytes that may be in flight, as the system's limit has it.
    std::size_t transferMemoryLimit = 16 << 20;
    std::size_t bytesInFlight = 0;

private:
    std::uint8_t m_lastAddress = 0;
};

UsbBus& bus();
