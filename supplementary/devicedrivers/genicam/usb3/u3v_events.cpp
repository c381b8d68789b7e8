/*
 * Receives a camera's event messages and hands them to its nodes. The constructor switches the
 * events on and starts a delivery thread, which submits one USB transfer again and again. The
 * callback of a finished transfer only clears m_isInFlight and wakes that thread, which copies the
 * message, submits the transfer anew and then delivers the copy. The destructor cancels the
 * transfer and waits for its callback, so the thread that processes libusb's events must still be
 * running then.
 */
#include "supplementary/devicedrivers/genicam/usb3/u3v_events.h"

#include "supplementary/devicedrivers/genicam/usb3/u3v_registers.h"

#include <QThread>

#include <algorithm>
#include <chrono>
#include <utility>

using namespace U3VRegister;

U3VEvents::U3VEvents(std::shared_ptr<U3VPort> port, GenApi::NodeMap& nodes, CameraServices& services)
    : m_port(std::move(port)),
      m_nodes(nodes),
      m_services(services),
      m_transfer(libusb_alloc_transfer(0), libusb_free_transfer) {
    constexpr std::uint64_t hasEvents = 1 << 1;
    constexpr std::uint32_t minSize = 1024, maxSize = 1 << 20;
    const std::shared_ptr<USBDevice>& device = m_port->device();
    const auto technology = U3VRegister::read<std::uint64_t>(*m_port, TechnologyRegisters);
    // Returning here leaves m_registers at 0, so the destructor sends nothing to the camera and
    // has no thread to wait for.
    if (!(U3VRegister::read<std::uint64_t>(*m_port, technology + ProtocolCapability) & hasEvents) ||
        !device->endpoints().event || !m_transfer)
        return;
    m_registers = U3VRegister::read<std::uint64_t>(*m_port, technology + EventRegisters);
    const auto requiredSize = U3VRegister::read<std::uint32_t>(*m_port, m_registers + MaximumEventTransfer);
    // A required size of 100 becomes 1024, and 5000000 becomes 1048576.
    m_buffer.resize(std::clamp(requiredSize, minSize, maxSize));
    m_claim.emplace(*device, device->endpoints().eventInterface);
    U3VRegister::write<std::uint32_t>(*m_port, m_registers + EventControl, 1);

    services.logVerbose("VRQ: Events are present");
    // Started last, because the thread uses the buffer at once.
    m_delivery = std::async(std::launch::async, [this] { deliverEvents(); });
}

U3VEvents::~U3VEvents() {
    if (m_registers != 0 && !m_port->device()->isUnplugged())
        switchOff();
    std::unique_lock lock(m_mutex);
    m_isStopping = true;
    if (m_isInFlight)
        libusb_cancel_transfer(m_transfer.get());
    m_changed.notify_all();
    // Cancelling only asks for the end. The transfer and its buffer must not be freed before the
    // callback has reported it.
    m_changed.wait(lock, [this] { return !m_isInFlight; });
    // The delivery thread needs this mutex to see m_isStopping and return.
    lock.unlock();
    if (m_delivery.valid())
        m_delivery.wait();
}

void U3VEvents::switchOff() {
    try {
        const GenApi::CEnumerationPtr notification = m_nodes.GetNode("EventNotification");
        const GenApi::IEnumEntry* const off = notification ? notification->GetEntryByName("Off") : nullptr;
        if (off)
            notification->SetIntValue(off->GetValue());
    } catch (const std::exception&) {
        // The camera may have no selected event.
    }
    try {
        U3VRegister::write<std::uint32_t>(*m_port, m_registers + EventControl, 0);
    } catch (const std::exception&) {
        // Ignore the error, because events are no longer needed.
    }
}

void U3VEvents::submit() {
    // The last argument, 0, means no time limit, because an event may not come for a long time.
    libusb_fill_bulk_transfer(m_transfer.get(), m_port->device()->handle(),
                              m_port->device()->endpoints().event, m_buffer.data(), int(m_buffer.size()),
                              onTransferEnd, this, 0);
    // The status if the transfer can't be submitted.
    m_transfer->status = LIBUSB_TRANSFER_ERROR;
    const int problem = libusb_submit_transfer(m_transfer.get());
    // After a failure, deliverEvents() finds no transfer in flight and the error status, so it
    // pauses and tries again.
    m_isInFlight = problem == 0;
    // Report this only once, because it is tried again and again.
    if (problem != 0 && !std::exchange(m_hasReportedTransferError, true))
        m_services.logVerbose(QString("VRQ : Event transfer failed  ") + libusb_error_name(problem));
}

void U3VEvents::onTransferEnd(libusb_transfer* transfer) {
    auto& events = *static_cast<U3VEvents*>(transfer->user_data);
    const std::lock_guard lock(events.m_mutex);
    events.m_isInFlight = false;
    events.m_changed.notify_all();
}

/// Waits before the next attempt. Returns false if the camera is unplugged, or if events are no longer
/// needed.
bool U3VEvents::waitForRecovery(std::unique_lock<std::mutex>& lock) {
    constexpr std::chrono::milliseconds pause{100};
    const std::shared_ptr<USBDevice>& device = m_port->device();
    if (m_transfer->status == LIBUSB_TRANSFER_STALL)
        libusb_clear_halt(device->handle(), device->endpoints().event);
    const bool isUnplugged = m_transfer->status == LIBUSB_TRANSFER_NO_DEVICE || device->isUnplugged();
    // The wait releases the mutex, so the destructor can end the pause early.
    return !isUnplugged && !m_changed.wait_for(lock, pause, [this] { return m_isStopping; });
}

void U3VEvents::deliverEvents() {
    constexpr int headerSize = 24, idOffset = 14;
    QThread::currentThread()->setObjectName("U3V Event Grabber Thread");
    std::unique_lock lock(m_mutex);
    // If this object is already being destroyed, its destructor wouldn't wait for a transfer that is
    // submitted now.
    if (m_isStopping)
        return;
    submit();
    for (;;) {
        m_changed.wait(lock, [this] { return m_isStopping || !m_isInFlight; });
        if (m_isStopping)
            return;
        if (m_transfer->status != LIBUSB_TRANSFER_COMPLETED) {
            if (!waitForRecovery(lock))
                return;
            submit();
            continue;
        }
        // Copied first, because the next transfer writes into the same buffer.
        const QByteArray message(reinterpret_cast<const char*>(m_buffer.data()), m_transfer->actual_length);
        submit();
        // Delivery may take long, and the callback and the destructor need the mutex meanwhile.
        lock.unlock();
        try {
            // Shorter messages are dropped. The identifier is little-endian: bytes 0x10 and 0x90
            // at offsets 14 and 15 give 0x9010.
            if (message.size() >= headerSize)
                m_nodes.deliverEvent(qFromLittleEndian<std::uint16_t>(message.constData() + idOffset),
                                     message);
        } catch (const std::exception&) {
            // Ignore the error, so that later events are still delivered.
        }
        lock.lock();
    }
}
