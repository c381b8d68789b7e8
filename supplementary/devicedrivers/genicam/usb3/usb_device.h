#pragma once

#include <QString>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>

#include <libusb.h>

using UsbContext = std::shared_ptr<libusb_context>;

/// The interfaces and endpoints of a USB3 Vision camera. An endpoint is 0 if the camera doesn't have it.
struct U3VEndpoints {
    static constexpr std::uint8_t noInterface = 255;

    std::uint8_t configuration = 1;
    std::uint8_t controlInterface = noInterface, controlIn = 0, controlOut = 0;
    std::uint8_t streamInterface = noInterface, stream = 0;
    std::uint8_t eventInterface = noInterface, event = 0;

    bool isUsable() const;
};

/// The USB device of a USB3 Vision camera, which is open for as long as this object exists. If the camera is
/// unplugged and plugged in again, it is a new device and needs a new object. Thread-safe.
class USBDevice {
public:
    /// Has exclusive use of one interface of the device. The constructor throws `RequestRejectedException` if
    /// another program is using it, and `NoResponseException` if the device can't be reached.
    class Claim {
    public:
        Claim(USBDevice& device, std::uint8_t interface);
        Claim(const Claim&) = delete;
        Claim& operator=(const Claim&) = delete;
        ~Claim();

    private:
        USBDevice& m_device;
        const std::uint8_t m_interface;
    };

    /// Finds the endpoints without opening the device. If it isn't a USB3 Vision camera, they aren't usable
    /// (`isUsable`).
    static U3VEndpoints findEndpoints(libusb_device* device);

    /// Throws a `libusb_error` if the device can't be opened.
    USBDevice(UsbContext context, libusb_device* device, const U3VEndpoints& endpoints);
    USBDevice(const USBDevice&) = delete;
    USBDevice& operator=(const USBDevice&) = delete;
    ~USBDevice();

    libusb_context* context() const { return m_context.get(); }
    libusb_device* device() const { return m_device; }
    libusb_device_handle* handle() const { return m_handle; }
    const U3VEndpoints& endpoints() const { return m_endpoints; }
    const libusb_device_descriptor& descriptor() const { return m_descriptor; }
    bool isUsb3() const { return m_descriptor.bcdUSB >= 0x0300; }

    // Read from the camera. They are set before other threads can use this object.
    QString manufacturer, model, serial;
    QString label() const { return model + ' ' + serial; }

    /// Sends a request to the device to find out whether it is still connected.
    bool isConnected();
    /// Returns true if a previous request has shown that the device is unplugged.
    bool isUnplugged() const { return m_isUnplugged; }
    void setUnplugged() { m_isUnplugged = true; }

    /// Must be locked from the beginning of a command until its last reply.
    std::mutex& commandMutex() { return m_commandMutex; }
    /// Transfers a command or its acknowledge. Returns the number of bytes transferred, or a `libusb_error`.
    int controlTransfer(void* data, int length, std::chrono::milliseconds timeout, bool receive);

    /// Must be called before the stream can continue after an error or a stop. Some cameras send nothing more
    /// until their endpoint has been halted and cleared. No transfer may be in flight.
    void resetStream();
    /// Sends a standard request about the halt of the stream's endpoint. Returns the size of the reply in
    /// bytes, or a `libusb_error`.
    int requestHalt(std::uint8_t request, std::uint8_t* response, std::uint16_t length);

private:
    /// Returns `result`, the result of a libusb function, and remembers if it shows that the device is
    /// unplugged.
    int check(int result);

    const UsbContext m_context;
    libusb_device* const m_device;
    const U3VEndpoints m_endpoints;
    libusb_device_descriptor m_descriptor{};
    libusb_device_handle* m_handle = nullptr;
    std::atomic<bool> m_isUnplugged = false;
    std::mutex m_commandMutex;
};
