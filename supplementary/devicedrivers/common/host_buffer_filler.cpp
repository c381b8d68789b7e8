/*
 * Exports the C functions through which a host records into its own buffers, and forwards them to
 * the camera's `HostBufferFiller`. The host gets the number of buffers, has the camera prepared,
 * and then requests frames one at a time. Each successful request returns 1 and tells which buffer
 * was filled. A stopped camera is reported as `stopped`, so that the host can tell it from a
 * missing frame, which is 0.
 */
#include "supplementary/devicedrivers/common/host_buffer_filler.h"

#include "supplementary/devicedrivers/common/call_device.h"

using namespace DeviceDriver;

HostBufferFiller::~HostBufferFiller() noexcept(false) = default;

extern "C" {

Q_DECL_EXPORT int sdGetPingPongInfo(void* driver, PingPongInfo* info) {
    return callDevice<HostBufferFiller>(driver, ReportStyle::LogMessage, [&](HostBufferFiller& camera) {
        *info = {.structSize = sizeof(PingPongInfo),
                 .bufferCount = static_cast<std::uint32_t>(camera.bufferCount()),
                 .driverAllocates = 0,
                 .reserved = 0};
        return 1;
    });
}
Q_DECL_EXPORT int sdPrepareRecord(void* driver, void** buffers, void*, int liveOnly, int) {
    static_cast<Device*>(driver)->beginPreparing();
    return callDevice<HostBufferFiller>(driver, ReportStyle::ErrorText, [&](HostBufferFiller& camera) {
        camera.prepareRecord(buffers, liveOnly);
        return 1;
    });
}
Q_DECL_EXPORT int sdRecordFrame(void* driver, void** buffers, int* bufferIndex, void*,
                                std::uint64_t* timestamp, int mode) {
    const Device& device = *static_cast<Device*>(driver);
    if (device.isStopped())
        return stopped;
    const auto filled =
        callDevice<HostBufferFiller>(driver, ReportStyle::LogMessage, [&](HostBufferFiller& camera) {
            return camera.recordFrame(buffers, mode == LiveOnly);
        });
    // The camera may have been stopped while `recordFrame` was waiting, so the state is read again
    // to choose between the two results.
    if (!filled)
        return device.isStopped() ? stopped : 0;
    *bufferIndex = filled->bufferIndex;
    if (timestamp)
        *timestamp = filled->timestamp;
    return 1;
}

} // extern "C"
