/*
 * Opens a USB3 Vision camera through libusb and performs its claims, control transfers and stream
 * resets. `findEndpoints` picks a configuration from the descriptors without opening the device,
 * and the constructor then opens it and selects that configuration. A `Claim` holds an interface
 * for its own lifetime and waits a moment if it is busy. Results of claims and transfers pass
 * through `check`, which sets a flag when the device is gone; nothing here clears it again.
 */
#include "supplementary/devicedrivers/genicam/usb3/usb_device.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"

#include <thread>

using namespace std::chrono_literals;

namespace {

struct ConfigDescriptor {
    ConfigDescriptor(libusb_device* device, std::uint8_t index) {
        libusb_get_config_descriptor(device, index, &content);
    }
    ~ConfigDescriptor() { libusb_free_config_descriptor(content); }

    libusb_config_descriptor* content = nullptr;
};

/// Returns the address of the first endpoint with this direction in any alternate setting, or 0 if there is
/// none.
std::uint8_t findEndpoint(const libusb_interface& interface, libusb_endpoint_direction direction) {
    for (int setting = 0; setting < interface.num_altsetting; ++setting) {
        const libusb_interface_descriptor& found = interface.altsetting[setting];
        for (int index = 0; index < found.bNumEndpoints; ++index) {
            const std::uint8_t address = found.endpoint[index].bEndpointAddress;
            // The top bit of an address is its direction: 0x81 & 0x80 gives 0x80, which is
            // `LIBUSB_ENDPOINT_IN`, while 0x02 gives 0, which is `LIBUSB_ENDPOINT_OUT`.
            if ((address & LIBUSB_ENDPOINT_DIR_MASK) == direction)
                return address;
        }
    }
    return 0;
}

} // namespace

bool U3VEndpoints::isUsable() const {
    // An event endpoint isn't required, so a camera without one is still accepted.
    return controlIn && controlOut && stream;
}

U3VEndpoints USBDevice::findEndpoints(libusb_device* device) {
    constexpr std::uint8_t miscellaneous = 0xEF, usb3Vision = 0x05;
    enum Protocol : std::uint8_t { Control = 0, Event = 1, Stream = 2 };
    libusb_device_descriptor descriptor{};
    if (libusb_get_device_descriptor(device, &descriptor) != 0)
        return {};
    for (std::uint8_t index = 0; index < descriptor.bNumConfigurations; ++index) {
        const ConfigDescriptor configuration(device, index);
        if (!configuration.content)
            break;
        // Starts afresh for each configuration, because endpoints from different configurations
        // can't be used together.
        U3VEndpoints endpoints;
        endpoints.configuration = configuration.content->bConfigurationValue;
        for (int number = 0; number < configuration.content->bNumInterfaces; ++number) {
            const libusb_interface& interface = configuration.content->interface[number];
            if (interface.num_altsetting == 0)
                continue;
            const libusb_interface_descriptor& found = interface.altsetting[0];
            if (found.bInterfaceClass != miscellaneous || found.bInterfaceSubClass != usb3Vision)
                continue;
            if (found.bInterfaceProtocol == Control && !endpoints.controlIn) {
                endpoints.controlInterface = found.bInterfaceNumber;
                endpoints.controlIn = findEndpoint(interface, LIBUSB_ENDPOINT_IN);
                endpoints.controlOut = findEndpoint(interface, LIBUSB_ENDPOINT_OUT);
            } else if (found.bInterfaceProtocol == Event && !endpoints.event) {
                endpoints.eventInterface = found.bInterfaceNumber;
                endpoints.event = findEndpoint(interface, LIBUSB_ENDPOINT_IN);
            } else if (found.bInterfaceProtocol == Stream && !endpoints.stream) {
                endpoints.streamInterface = found.bInterfaceNumber;
                endpoints.stream = findEndpoint(interface, LIBUSB_ENDPOINT_IN);
            }
        }
        if (endpoints.isUsable())
            return endpoints;
    }
    return {};
}

USBDevice::USBDevice(UsbContext context, libusb_device* device, const U3VEndpoints& endpoints)
    : m_context(std::move(context)), m_device(device), m_endpoints(endpoints) {
    libusb_get_device_descriptor(device, &m_descriptor);
    if (const int problem = libusb_open(device, &m_handle))
        throw libusb_error(problem);
    // Taken only after a successful open: if the constructor throws, the destructor that gives the
    // reference back doesn't run.
    libusb_ref_device(device);
    // Setting the current configuration again would fail while another program is using an interface.
    int current = endpoints.configuration;
    if (libusb_get_configuration(m_handle, &current) == 0 && current != endpoints.configuration)
        libusb_set_configuration(m_handle, endpoints.configuration);
}

// `m_context` is released after this body, so `libusb_exit` can't run before the handle is closed.
USBDevice::~USBDevice() {
    libusb_close(m_handle);
    libusb_unref_device(m_device);
}

// Connection

/// Sends a request to which every device replies, regardless of what else it does.
bool USBDevice::isConnected() {
    constexpr unsigned timeout = 200;
    std::uint8_t status[2];
    // A device known to be unplugged isn't asked again. Any error counts as not connected, even a
    // timeout, but only `LIBUSB_ERROR_NO_DEVICE` sets the flag for good.
    return !m_isUnplugged &&
           check(libusb_control_transfer(m_handle, LIBUSB_ENDPOINT_IN, LIBUSB_REQUEST_GET_STATUS, 0, 0,
                                         status, sizeof status, timeout)) >= 0;
}

int USBDevice::check(int result) {
    if (result == LIBUSB_ERROR_NO_DEVICE)
        m_isUnplugged = true;
    return result;
}

// Exclusive use

USBDevice::Claim::Claim(USBDevice& device, std::uint8_t interface)
    : m_device(device), m_interface(interface) {
    constexpr auto timeout = 500ms, pause = 1ms;
    const auto end = std::chrono::steady_clock::now() + timeout;
    int problem;
    // There is no notification when another program, or another `USBDevice` of this one, has finished.
    while ((problem = device.check(libusb_claim_interface(device.m_handle, interface))) ==
               LIBUSB_ERROR_BUSY &&
           std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(pause);
    // A separate exception for a busy interface lets `USBDeviceManager::open` tell the user, while
    // other exceptions are only logged there.
    if (problem == LIBUSB_ERROR_BUSY)
        throw GenICam_3_1::RequestRejectedException("Another program uses the camera.");
    if (problem)
        throw GenICam_3_1::NoResponseException(std::string("The camera can't be reached: ") +
                                               libusb_error_name(problem) + '.');
}

// libusb doesn't count claims. Two claims of one interface on the same `USBDevice` must not
// overlap, or the first to end releases it for both.
USBDevice::Claim::~Claim() {
    libusb_release_interface(m_device.m_handle, m_interface);
}

// Transfers

int USBDevice::controlTransfer(void* data, int length, std::chrono::milliseconds timeout, bool receive) {
    const std::uint8_t endpoint = receive ? m_endpoints.controlIn : m_endpoints.controlOut;
    int transferred = 0;
    const int problem = check(libusb_bulk_transfer(m_handle, endpoint, static_cast<std::uint8_t*>(data),
                                                   length, &transferred, unsigned(timeout.count())));
    // The camera halts the endpoint to reject a command. Clear this, so that the next commands reach it.
    if (problem == LIBUSB_ERROR_PIPE)
        libusb_clear_halt(m_handle, endpoint);
    // libusb errors are negative, so they can't be confused with a byte count. If a timeout cuts a
    // transfer short, the error is returned and the partial count is lost.
    return problem ? problem : transferred;
}

void USBDevice::resetStream() {
    const Claim claim(*this, m_endpoints.streamInterface);
    // Sets the halt that the next call clears. An error code from it is ignored, so a camera that
    // refuses the request can still go on; a failed clear throws.
    requestHalt(LIBUSB_REQUEST_SET_FEATURE, nullptr, 0);
    if (const int problem = check(libusb_clear_halt(m_handle, m_endpoints.stream)))
        throw GenICam_3_1::RuntimeException(std::string("The camera's stream can't go on: ") +
                                            libusb_error_name(problem) + '.');
}

int USBDevice::requestHalt(std::uint8_t request, std::uint8_t* response, std::uint16_t length) {
    constexpr std::uint16_t endpointHalt = 0;
    constexpr unsigned timeout = 1000;
    // Not recursive, so the caller must not hold `commandMutex()`. Locking before the claim also
    // keeps two threads here from having overlapping claims of the control interface.
    const std::lock_guard lock(m_commandMutex);
    const Claim claim(*this, m_endpoints.controlInterface);
    // Without a reply, as for `LIBUSB_REQUEST_SET_FEATURE`, the length is 0 and the direction is
    // out. Otherwise `response` must have room for `length` bytes.
    const std::uint8_t direction = length ? LIBUSB_ENDPOINT_IN : LIBUSB_ENDPOINT_OUT;
    return check(libusb_control_transfer(m_handle, direction | LIBUSB_RECIPIENT_ENDPOINT, request,
                                         endpointHalt, m_endpoints.stream, response, length, timeout));
}
