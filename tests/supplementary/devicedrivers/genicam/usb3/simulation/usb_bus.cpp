/*
 * Stands in for libusb with a bus that exists only in memory. Control traffic is synchronous: a
 * bulk transfer calls straight into the plugged function. Event and stream transfers are
 * asynchronous: submitting puts them into a queue of the function, complete() moves their result
 * to the list of the context, and the event handler of that context then runs their callbacks. The
 * bus' mutex guards queues, claims and reference counts, and every change that a thread may be
 * waiting for is announced through `changed`.
 */
#include "tests/supplementary/devicedrivers/genicam/usb3/simulation/usb_bus.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <utility>

using Lock = std::unique_lock<std::mutex>;
using Socket = UsbBus::Socket;

// Counted by hand under the bus' mutex. The context owns the first reference; each entry of a
// device list and each open handle adds one. The shared socket keeps the function alive after it
// has been unplugged, so old handles can still ask whether it is present.
struct libusb_device {
    const std::shared_ptr<Socket> socket;
    libusb_context* const context;
    int references = 1;
};
struct libusb_device_handle {
    libusb_device* const device;
};
// Devices are kept by socket, so listing twice returns the same pointer for the same camera. A
// socket's address can't be reused while its entry exists, because the device shares ownership of
// it.
struct libusb_context {
    std::map<Socket*, libusb_device*> devices;
    // Transfers that have left their queue, but whose callbacks haven't run yet.
    std::deque<libusb_transfer*> ended;
    bool isInterrupted = false;
};

namespace {

constexpr std::uint8_t usb3Vision[] = {0xEF, 0x05};
// The values serve both as interface numbers and as protocol numbers in the descriptors.
enum Interface { Control, Event, Stream };

libusb_endpoint_descriptor endpoint(std::uint8_t address) {
    libusb_endpoint_descriptor result{};
    result.bEndpointAddress = address;
    result.wMaxPacketSize = 1024;
    return result;
}
const libusb_endpoint_descriptor endpoints[] = {
    endpoint(UsbFunction::controlOut), endpoint(UsbFunction::controlIn), endpoint(UsbFunction::eventIn),
    endpoint(UsbFunction::streamIn)};

libusb_interface_descriptor settingOf(Interface number, const libusb_endpoint_descriptor* first, int count) {
    libusb_interface_descriptor result{};
    result.bInterfaceNumber = number;
    result.bInterfaceClass = usb3Vision[0];
    result.bInterfaceSubClass = usb3Vision[1];
    result.bInterfaceProtocol = number;
    result.bNumEndpoints = std::uint8_t(count);
    result.endpoint = first;
    return result;
}
// The offsets depend on the order of `endpoints`: the first two belong to Control, the third to
// Event and the fourth to Stream.
const libusb_interface_descriptor settings[] = {settingOf(Control, endpoints, 2),
                                                settingOf(Event, endpoints + 2, 1),
                                                settingOf(Stream, endpoints + 3, 1)};
const libusb_interface interfaces[] = {{settings, 1}, {settings + 1, 1}, {settings + 2, 1}};

// Needs the mutex. It compares sockets rather than functions, so a handle from before an unplug
// stays invalid even if the same function is plugged in again.
bool isPresent(const std::shared_ptr<Socket>& socket) {
    return std::find(bus().sockets.begin(), bus().sockets.end(), socket) != bus().sockets.end();
}

void release(libusb_device* device) {
    if (--device->references == 0)
        delete device;
}

// Every endpoint other than the stream's is treated as the event endpoint.
std::deque<libusb_transfer*>& queueOf(const libusb_transfer* transfer) {
    UsbFunction& function = *transfer->dev_handle->device->socket->function;
    return transfer->endpoint == UsbFunction::streamIn ? function.streamQueue : function.eventQueue;
}

} // namespace

// The bus is never destroyed, so threads and destructors that run while the program exits can
// still use it.
UsbBus& bus() {
    static UsbBus& result = *new UsbBus;
    return result;
}

void UsbBus::plug(const std::shared_ptr<UsbFunction>& function) {
    const Lock lock(mutex);
    sockets.push_back(std::make_shared<Socket>(Socket{function, ++m_lastAddress, {}}));
}

void UsbBus::unplug(const std::shared_ptr<UsbFunction>& function) {
    const Lock lock(mutex);
    // The socket goes first, so submissions fail from now on. The queues are then emptied, because
    // the host waits for a callback from each transfer, even if the device is gone.
    std::erase_if(sockets, [&](const auto& socket) { return socket->function == function; });
    function->unplugged();
    for (auto* queue : {&function->streamQueue, &function->eventQueue})
        while (!queue->empty()) {
            libusb_transfer* const transfer = queue->front();
            queue->pop_front();
            complete(transfer, LIBUSB_TRANSFER_NO_DEVICE, 0);
        }
}

// The caller must already have taken the transfer out of its queue. The requested length is given
// back to the memory budget, not the received one, because that is what the submission added. The
// callback runs later, in the event handler.
void UsbBus::complete(libusb_transfer* transfer, libusb_transfer_status status, int length) {
    bytesInFlight -= std::size_t(transfer->length);
    transfer->status = status;
    transfer->actual_length = length;
    transfer->dev_handle->device->context->ended.push_back(transfer);
    changed.notify_all();
}

// The functions of libusb

int libusb_init(libusb_context** context) {
    *context = new libusb_context;
    return 0;
}

void libusb_exit(libusb_context* context) {
    const Lock lock(bus().mutex);
    for (const auto& [socket, device] : context->devices)
        release(device);
    delete context;
}

const char* libusb_error_name(int code) {
    return code == LIBUSB_ERROR_ACCESS ? "LIBUSB_ERROR_ACCESS" : "LIBUSB_ERROR";
}

ssize_t libusb_get_device_list(libusb_context* context, libusb_device*** list) {
    const Lock lock(bus().mutex);
    std::erase_if(context->devices, [](const auto& known) {
        // This is determined before the release, which may delete the device.
        const bool isUnplugged = !isPresent(known.second->socket);
        if (isUnplugged)
            release(known.second);
        return isUnplugged;
    });
    // The additional zeroed entry is the null pointer at which libusb_free_device_list() stops.
    const std::size_t count = bus().sockets.size();
    *list = static_cast<libusb_device**>(std::calloc(count + 1, sizeof(libusb_device*)));
    for (std::size_t index = 0; index < count; ++index) {
        const auto& socket = bus().sockets[index];
        libusb_device*& device = context->devices[socket.get()];
        if (!device)
            device = new libusb_device{socket, context};
        ++device->references;
        (*list)[index] = device;
    }
    return ssize_t(count);
}

void libusb_free_device_list(libusb_device** list, int isReleasing) {
    const Lock lock(bus().mutex);
    // If `isReleasing` is zero, the caller keeps the references and only the array is freed.
    for (libusb_device** device = list; isReleasing && *device; ++device)
        release(*device);
    std::free(list);
}

libusb_device* libusb_ref_device(libusb_device* device) {
    const Lock lock(bus().mutex);
    ++device->references;
    return device;
}

void libusb_unref_device(libusb_device* device) {
    const Lock lock(bus().mutex);
    release(device);
}

std::uint8_t libusb_get_bus_number(libusb_device*) {
    return 2;
}

std::uint8_t libusb_get_device_address(libusb_device* device) {
    return device->socket->address;
}

int libusb_get_device_descriptor(libusb_device* device, libusb_device_descriptor* descriptor) {
    *descriptor = {};
    descriptor->bcdUSB = device->socket->function->usbVersion;
    descriptor->idVendor = 0x1209;
    descriptor->idProduct = 0x0001;
    descriptor->bNumConfigurations = 1;
    return 0;
}

// Only the outer descriptor is allocated. The interfaces that it points to are constants, so
// freeing it is a single delete.
int libusb_get_config_descriptor(libusb_device*, std::uint8_t, libusb_config_descriptor** descriptor) {
    *descriptor = new libusb_config_descriptor{};
    (*descriptor)->bConfigurationValue = 1;
    (*descriptor)->bNumInterfaces = std::size(interfaces);
    (*descriptor)->interface = interfaces;
    return 0;
}

void libusb_free_config_descriptor(libusb_config_descriptor* descriptor) {
    delete descriptor;
}

int libusb_open(libusb_device* device, libusb_device_handle** handle) {
    const Lock lock(bus().mutex);
    if (!isPresent(device->socket))
        return LIBUSB_ERROR_NO_DEVICE;
    if (!device->socket->function->mayBeOpened)
        return LIBUSB_ERROR_ACCESS;
    ++device->references;
    *handle = new libusb_device_handle{device};
    return 0;
}

void libusb_close(libusb_device_handle* handle) {
    const Lock lock(bus().mutex);
    // Claims must go before the handle does, or the interfaces would stay busy for a handle that
    // no longer exists.
    std::erase_if(handle->device->socket->claims, [&](const auto& claim) { return claim.second == handle; });
    release(handle->device);
    delete handle;
}

int libusb_get_configuration(libusb_device_handle*, int* configuration) {
    *configuration = 1;
    return 0;
}

int libusb_set_configuration(libusb_device_handle* handle, int) {
    const Lock lock(bus().mutex);
    // A claim by any handle blocks the change, even one by the caller.
    return handle->device->socket->claims.empty() ? 0 : LIBUSB_ERROR_BUSY;
}

int libusb_claim_interface(libusb_device_handle* handle, int number) {
    const Lock lock(bus().mutex);
    if (!isPresent(handle->device->socket))
        return LIBUSB_ERROR_NO_DEVICE;
    auto& claims = handle->device->socket->claims;
    // Claiming an interface again with the same handle succeeds without a second entry, so one
    // release is enough.
    for (const auto& [claimed, owner] : claims)
        if (claimed == number)
            return owner == handle ? 0 : LIBUSB_ERROR_BUSY;
    claims.emplace_back(number, handle);
    return 0;
}

int libusb_release_interface(libusb_device_handle* handle, int number) {
    const Lock lock(bus().mutex);
    return std::erase(handle->device->socket->claims, std::pair(number, handle)) ? 0 : LIBUSB_ERROR_NOT_FOUND;
}

int libusb_clear_halt(libusb_device_handle* handle, unsigned char endpoint) {
    const Lock lock(bus().mutex);
    if (!isPresent(handle->device->socket))
        return LIBUSB_ERROR_NO_DEVICE;
    UsbFunction& function = *handle->device->socket->function;
    // The function is only told if the endpoint really was halted. Clearing another endpoint
    // succeeds without any effect.
    if (endpoint == UsbFunction::streamIn && std::exchange(function.isHalted, false))
        function.haltCleared();
    return 0;
}

int libusb_bulk_transfer(libusb_device_handle* handle, unsigned char endpoint, unsigned char* data,
                         int length, int* transferred, unsigned) {
    const Lock lock(bus().mutex);
    const std::shared_ptr<Socket>& socket = handle->device->socket;
    if (!isPresent(socket))
        return LIBUSB_ERROR_NO_DEVICE;
    // The sign of the result separates the two outcomes: 24 becomes 24 transferred bytes and the
    // return value 0, while -7 becomes 0 bytes and the return value -7. The timeout is ignored, as
    // the function answers at once.
    const int result = endpoint == UsbFunction::controlOut ? socket->function->takeCommand(data, length)
                                                           : socket->function->writeResponse(data, length);
    *transferred = std::max(result, 0);
    return std::min(result, 0);
}

/// Handles requests about the halt of the stream's endpoint and the status of the device.
int libusb_control_transfer(libusb_device_handle* handle, std::uint8_t type, std::uint8_t request,
                            std::uint16_t, std::uint16_t endpoint, unsigned char* data, std::uint16_t length,
                            unsigned) {
    const Lock lock(bus().mutex);
    const std::shared_ptr<Socket>& socket = handle->device->socket;
    if (!isPresent(socket))
        return LIBUSB_ERROR_NO_DEVICE;
    if ((type & 0x1f) == LIBUSB_RECIPIENT_ENDPOINT && endpoint != UsbFunction::streamIn)
        return LIBUSB_ERROR_PIPE;
    if (request == LIBUSB_REQUEST_GET_STATUS) {
        std::memset(data, 0, length);
        // The lowest bit of an endpoint's status is its halt flag. For other recipients it stays
        // 0.
        data[0] = (type & 0x1f) == LIBUSB_RECIPIENT_ENDPOINT && socket->function->isHalted;
    } else {
        // Setting the feature halts the endpoint, and other requests end the halt. Unlike
        // libusb_clear_halt(), this doesn't call haltCleared().
        socket->function->isHalted = request == LIBUSB_REQUEST_SET_FEATURE;
    }
    bus().changed.notify_all();
    return length;
}

libusb_transfer* libusb_alloc_transfer(int) {
    return static_cast<libusb_transfer*>(std::calloc(1, sizeof(libusb_transfer)));
}

void libusb_free_transfer(libusb_transfer* transfer) {
    const Lock lock(bus().mutex);
    // Looking through the plugged functions is enough to find queued transfers, because unplugging
    // empties the queues.
    for (const auto& socket : bus().sockets)
        for (const auto* queue : {&socket->function->streamQueue, &socket->function->eventQueue})
            if (std::ranges::find(*queue, transfer) != queue->end()) {
                std::fputs("A transfer is freed that is in flight.\n", stderr);
                std::abort();
            }
    std::free(transfer);
}

int libusb_submit_transfer(libusb_transfer* transfer) {
    const Lock lock(bus().mutex);
    if (!isPresent(transfer->dev_handle->device->socket))
        return LIBUSB_ERROR_NO_DEVICE;
    // With a limit of 16 MiB, sixteen transfers of 1 MiB fit and the next one fails until one of
    // them completes.
    if (bus().bytesInFlight + std::size_t(transfer->length) > bus().transferMemoryLimit)
        return LIBUSB_ERROR_NO_MEM;
    bus().bytesInFlight += std::size_t(transfer->length);
    queueOf(transfer).push_back(transfer);
    bus().changed.notify_all();
    return 0;
}

int libusb_cancel_transfer(libusb_transfer* transfer) {
    const Lock lock(bus().mutex);
    // A transfer that has already ended isn't in the queue, so it keeps its real status. A
    // cancelled one still gets its callback.
    if (std::erase(queueOf(transfer), transfer) == 0)
        return LIBUSB_ERROR_NOT_FOUND;
    bus().complete(transfer, LIBUSB_TRANSFER_CANCELLED, 0);
    return 0;
}

void libusb_interrupt_event_handler(libusb_context* context) {
    const Lock lock(bus().mutex);
    // The flag remembers an interrupt that comes before the handler starts to wait. It ends one
    // wait only.
    context->isInterrupted = true;
    bus().changed.notify_all();
}

int libusb_handle_events_timeout_completed(libusb_context* context, timeval* timeout, int*) {
    Lock lock(bus().mutex);
    const auto wait = std::chrono::seconds(timeout->tv_sec) + std::chrono::microseconds(timeout->tv_usec);
    bus().changed.wait_for(lock, wait, [&] { return context->isInterrupted || !context->ended.empty(); });
    context->isInterrupted = false;
    while (!context->ended.empty()) {
        libusb_transfer* const transfer = context->ended.front();
        context->ended.pop_front();
        // Callbacks may submit or free transfers, which locks the same mutex. The transfer mustn't
        // be touched after its callback, which may have freed it.
        lock.unlock();
        transfer->callback(transfer);
        lock.lock();
    }
    return 0;
}
