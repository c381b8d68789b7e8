/*
 * Lets the host prepare a camera and fetch its frames one by one. Preparation must come first
 * after a stop, because it clears the flag that makes sdRecordFrameEx return 0 at once.
 */
#include "supplementary/devicedrivers/common/frame_producer.h"

#include "supplementary/devicedrivers/common/call_device.h"

using namespace DeviceDriver;

FrameProducer::~FrameProducer() noexcept(false) = default;

extern "C" {

Q_DECL_EXPORT int sdPrepareRecordEx(void* driver, Common::DataTypeHandle dataType, int liveOnly, int) {
    static_cast<Device*>(driver)->beginPreparing();
    return callDevice<FrameProducer>(driver, ReportStyle::ErrorText, [&](FrameProducer& camera) {
        camera.prepareRecord(dataType, liveOnly);
        return 1;
    });
}
Q_DECL_EXPORT int sdRecordFrameEx(void* driver, Common::FrameHandle* frame, int* hasTimestamp, int mode) {
    if (static_cast<Device*>(driver)->isStopped())
        return 0;
    *frame = callDevice<FrameProducer>(driver, ReportStyle::LogMessage, [&](FrameProducer& camera) {
        return camera.recordFrame(mode == LiveOnly);
    });
    // Null can mean a timeout, a stop or an exception that callDevice has already reported.
    if (!*frame)
        return 0;
    *hasTimestamp = (*frame)->getTimestamp().ticks() != 0;
    return 1;
}

} // extern "C"
