#pragma once

#include "common/data/video_data_type.h"
#include "interfaces/compressed_frame.h"

/// Returns a frame as the driver of a network camera delivers it. Its picture can't be decoded. With
/// `startsGradualRefresh`, the frame says that pictures aren't complete until 18 frames later.
inline Common::FrameHandle h264Record(std::uint64_t number, bool isKeyFrame, Common::Timestamp time = {},
                                      bool startsGradualRefresh = false) {
    const std::uint8_t picture[] = {0, 0, 0, 1, 6, 6, 2, 0x09, 0xC0, 0x80};
    CompressedFrame record;
    record.isKeyFrame = isKeyFrame;
    record.counter = number;
    record.picture = std::span(picture).first(startsGradualRefresh ? sizeof picture : 4);
    const Common::BufferHandle buffer = Common::Buffer::create(record.recordSize());
    record.write(buffer->getData());
    return Common::Frame::create(Common::VideoDataType::create(8, 4, 4, 2, Common::VideoFormat::Monochrome),
                                 buffer, time, number);
}
