#pragma once

#include "supplementary/devicedrivers/genapi/node_map.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_port.h"

#include <condition_variable>
#include <future>
#include <mutex>
#include <optional>
#include <vector>

/// Passes the events that a camera sends to its features, for as long as this object exists. This happens on
/// a separate thread, because the thread that processes libusb's events must not wait for the features.
class U3VEvents {
public:
    /// Does nothing if the camera has no events. Throws if they can't be enabled.
    U3VEvents(std::shared_ptr<U3VPort> port, GenApi::NodeMap& nodes, CameraServices& services);
    U3VEvents(const U3VEvents&) = delete;
    ~U3VEvents();

private:
    static void LIBUSB_CALL onTransferEnd(libusb_transfer* transfer);
    void deliverEvents();
    bool waitForRecovery(std::unique_lock<std::mutex>& lock);
    void switchOff();
    /// Must be called with `m_mutex` locked.
    void submit();

    const std::shared_ptr<U3VPort> m_port;
    GenApi::NodeMap& m_nodes;
    CameraServices& m_services;
    /// Address of the event registers. 0 if the camera has none.
    std::uint64_t m_registers = 0;
    std::optional<USBDevice::Claim> m_claim;
    const std::unique_ptr<libusb_transfer, decltype(&libusb_free_transfer)> m_transfer;
    std::vector<std::uint8_t> m_buffer;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Protected by `m_mutex`.
    bool m_isStopping = false;
    bool m_isInFlight = false;
    bool m_hasReportedTransferError = false;

    std::future<void> m_delivery;
};
