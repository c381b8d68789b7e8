#pragma once

#include "supplementary/devicedrivers/genapi/port.h"
#include "supplementary/devicedrivers/genicam/camera_timeouts.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device.h"

#include <QByteArray>

/// Reads and writes the registers and memory of a USB3 Vision camera. Each access is made on the calling
/// thread. If the camera is unplugged, all accesses fail immediately.
class U3VPort : public GenApi::Port {
public:
    /// Throws if it isn't possible to communicate with the camera.
    explicit U3VPort(std::shared_ptr<USBDevice> device);

    const std::shared_ptr<USBDevice>& device() const { return m_device; }

    void read(void* bytes, std::uint64_t address, std::size_t length) override;
    void write(const void* bytes, std::uint64_t address, std::size_t length) override;

private:
    enum Command : std::uint16_t { ReadMemory = 0x0800, WriteMemory = 0x0802 };

    /// Returns the data of the acknowledge, which has at least `acknowledgeSize` bytes.
    QByteArray sendCommand(Command command, std::uint64_t address, const QByteArray& rest,
                           int acknowledgeSize);
    QByteArray waitForAcknowledge(Command command, std::uint16_t id, int acknowledgeSize);

    const std::shared_ptr<USBDevice> m_device;
    /// Maximum size of a command, in bytes.
    std::uint32_t m_maxTransferSize = 1024;
    std::chrono::milliseconds m_timeout = CameraTimeout::acknowledge;
    /// Protected by the device's `commandMutex`.
    std::uint16_t m_nextId = 0;
};
