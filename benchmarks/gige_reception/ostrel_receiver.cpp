/*
 * Receives the pictures of several cameras through streaming devices and measures the images and
 * the processor time. The devices are created before the meter, but their preparation falls within
 * the measured time. One thread per device then counts frames in the shared meter until a frame
 * fails, and recording ends after all threads have been joined.
 */
#include "application/engine/hosting/streaming_device.h"
#include "benchmarks/gige_reception/receivers.h"
#include "common/system/raise.h"
#include "supplementary/devicedrivers/genicam/config_block.h"

#include <thread>
#include <vector>

namespace {

std::unique_ptr<StreamingDevice> open(int camera, int packetSize) {
    const auto info = std::make_unique<StreamingDeviceInfo>();
    // Constructs the block in place, inside the info's own memory, so there is nothing to delete.
    auto& config = *new (info->hostConfigCopy) GenicamConfigBlock;
    setConfigText(config.cameraIdentifier, std::to_string(Transmission::key(camera)));
    config.gige.packetSize = std::uint32_t(packetSize);
    return std::make_unique<StreamingDevice>("Camera", "genicam.dll", nullptr, camera, "GigE Vision",
                                             info->hostConfigCopy, false, info.get(), 0);
}

} // namespace

Reception receiveWithOstrel(const Transmission& transmission) {
    std::vector<std::unique_ptr<StreamingDevice>> devices;
    for (int camera = 0; camera < transmission.cameras; ++camera)
        devices.push_back(open(camera, transmission.packetSize));
    ReceptionMeter meter;
    // Runs before any thread exists, so an error can leave the function without destroying a
    // running thread.
    for (const auto& device : devices)
        if (!device->prepareRecord(false))
            Common::raise(device->errorString().toStdString());
    std::vector<std::thread> threads;
    for (const auto& device : devices)
        threads.emplace_back([&] {
            // With a firewall, the first frame is late, so try twice.
            if (device->recordFrame(false) || device->recordFrame(false))
                do
                    meter.countImage();
                while (device->recordFrame(false));
        });
    for (std::thread& thread : threads)
        thread.join();
    for (const auto& device : devices)
        device->endRecord();
    return meter.result();
}
