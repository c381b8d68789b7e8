/*
 * Opens FFmpeg's hardware devices, and finds out whether an encoder works by opening it on such a
 * device or without one.
 */
#include "common/ffmpeg/hardware.h"

#include "common/ffmpeg/messages.h"

namespace Common {

AvPointer<AVBufferRef> openHardware(AVHWDeviceType type, const char* name) {
    logMessagesOfFfmpeg();
    AVBufferRef* hardware = nullptr;
    // The result can be ignored because the pointer remains null on failure.
    av_hwdevice_ctx_create(&hardware, type, name, nullptr, 0);
    return AvPointer<AVBufferRef>(hardware);
}

bool encoderOpens(const char* name, AVBufferRef* hardware) {
    const AVCodec* const codec = avcodec_find_encoder_by_name(name);
    if (!codec)
        return false;
    const AvPointer<AVCodecContext> encoder(checkAllocated(avcodec_alloc_context3(codec)));
    encoder->bit_rate = 400000;
    encoder->width = 352;
    encoder->height = 288;
    encoder->time_base = {1, 25};
    encoder->pix_fmt = AV_PIX_FMT_NV12;
    // The encoder releases this additional reference with its context, so the caller keeps its
    // own.
    if (hardware)
        encoder->hw_device_ctx = checkAllocated(av_buffer_ref(hardware));
    return avcodec_open2(encoder.get(), codec, nullptr) >= 0;
}

} // namespace Common
