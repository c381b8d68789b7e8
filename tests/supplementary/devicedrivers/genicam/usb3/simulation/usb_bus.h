#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include <libusb.h>

/// A device on the simulated bus. Derived classes define what it does.
class UsbFunction {
public:
    static constexpr std::uint8_t controlOut = 0x01, controlIn = 0x81, eventIn = 0x82, streamIn = 0x83;

    virtual ~UsbFunction() = default;

    // Called by the bus with its mutex locked. Both functions return a number of bytes or a `libusb_error`.
    virtual int takeCommand(const std::uint8_t* bytes, int length) = 0;
    virtual int writeResponse(std::uint8_t* bytes, int length) = 0;
    /// Called after the halt of the stream's endpoint has been cleared.
    virtual void haltCleared() = 0;
    virtual void unplugged() = 0;

    std::uint16_t usbVersion = 0x0300;
    bool mayBeOpened = true;
    bool isHalted = false;
    /// Transfers queued by the host, the oldest one first.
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

    /// The device gets a different address each time.
    void plug(const std::shared_ptr<UsbFunction>& function);
    void unplug(const std::shared_ptr<UsbFunction>& function);

    // Must be called with the mutex locked

    /// Reports to its context that a transfer has ended.
    void complete(libusb_transfer* transfer, libusb_transfer_status status, int length);

    std::mutex mutex;
    std::condition_variable changed;
    // Protected by `mutex`.
    std::vector<std::shared_ptr<Socket>> sockets;
    /// Maximum number of bytes in flight, like the limit of a real system.
    std::size_t transferMemoryLimit = 16 << 20;
    std::size_t bytesInFlight = 0;

private:
    std::uint8_t m_lastAddress = 0;
};

UsbBus& bus();
