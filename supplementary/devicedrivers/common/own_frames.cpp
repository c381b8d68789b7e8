/*
 * Exports the C functions for cameras that hand over frames of their own instead of filling the
 * host's buffers. Preparing passes on the data type, and each recorded frame then goes to the host
 * as a handle.
 */
#include "supplementary/devicedrivers/common/own_frames.h"

#include "supplementary/devicedrivers/common/border.h"

using namespace DeviceDriver;

OwnFrames::~OwnFrames() noexcept(false) = default;

extern "C" {

Q_DECL_EXPORT int sdPrepareRecordEx(void* driver, Common::DataTypeHandle dataType, int liveOnly, int) {
    static_cast<Device*>(driver)->beginPreparing();
    return guarded<OwnFrames>(driver, Telling::ErrorText, [&](OwnFrames& camera) {
        camera.prepareRecord(dataType, liveOnly);
        return 1;
    });
}
Q_DECL_EXPORT int sdRecordFrameEx(void* driver, Common::FrameHandle* frame, int* hasTimestamp, int mode) {
    if (static_cast<Device*>(driver)->isStopped())
        return 0;
    *frame = guarded<OwnFrames>(driver, Telling::Message,
                                [&](OwnFrames& camera) { return camera.recordFrame(mode == LiveOnly); });
    // A null handle means that no frame came; `hasTimestamp` is then left unchanged. Otherwise,
    // zero ticks mean that the frame has no time.
    if (!*frame)
        return 0;
    *hasTimestamp = (*frame)->getTimestamp().ticks() != 0;
    return 1;
}

} // extern "C"
