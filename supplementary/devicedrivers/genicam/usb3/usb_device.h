#pragma once

#include <QString>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>

#include <libusb.h>

using UsbContext = std::shared_ptr<libusb_context>;

/// Where a USB3 Vision camera takes commands and where its data comes from. An endpoint of 0: it has none.
struct U3VEndpoints {
    static constexpr std::uint8_t noInterface = 255;

    std::uint8_t configuration = 1;
    std::uint8_t controlInterface = noInterface, controlIn = 0, controlOut = 0;
    std::uint8_t streamInterface = noInterface, stream = 0;
    std::uint8_t eventInterface = noInterface, event = 0;

    bool isUsable() const;
};

/// A USB3 Vision camera as a USB device: open as long as this lives. Unplugged it stays lost; plugged in
/// again it is another device. Any thread may use it.
class USBDevice {
public:
    /// Has exclusive use of one interface of the device. Raises `RequestRejectedException` while another
    /// program has it, `NoResponseException` when the device is gone.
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

    /// Without opening it. Not usable: it is no USB3 Vision camera.
    static U3VEndpoints findEndpoints(libusb_device* device);

    /// Raises a `libusb_error` when it can't be opened.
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

    // As the camera says itself: set before others know the device.
    QString manufacturer, model, serial;
    QString label() const { return model + ' ' + serial; }

    /// Asks it.
    bool isConnected();
    /// As far as is known without asking.
    bool isUnplugged() const { return m_isUnplugged; }
    void setUnplugged() { m_isUnplugged = true; }

    /// Stands around one command with its answers.
    std::mutex& commandMutex() { return m_commandMutex; }
    /// One transfer of a command or its acknowledge. Returns the bytes moved, or a `libusb_error`.
    int controlTransfer(void* data, int length, std::chrono::milliseconds timeout, bool receive);

    /// Lets the stream go on after an error, or a stop: some cameras send nothing more until their endpoint
    /// was halted and cleared. Only while nothing is in flight.
    void resetStream();
    /// A standard request about the halt of the stream's endpoint. Returns the bytes of the answer, or a
    /// `libusb_error`.
    int requestHalt(std::uint8_t request, std::uint8_t* response, std::uint16_t length);

private:
    /// Passes the result of a call on.
    int check(int result);

    const UsbContext m_context;
    libusb_device* const m_device;
    const U3VEndpoints m_endpoints;
    libusb_device_descriptor m_descriptor{};
    libusb_device_handle* m_handle = nullptr;
    std::atomic<bool> m_isUnplugged = false;
    std::mutex m_commandMutex;
};
