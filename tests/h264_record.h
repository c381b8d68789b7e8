#pragma once

#include "common/data/video_data_type.h"
#include "interfaces/compressed_frame.h"

/// A frame as a network camera's driver hands it over. Its picture can't be decoded.
inline Common::FrameHandle h264Record(std::uint64_t number, bool isKeyFrame, Common::Timestamp time = {}) {
    const std::uint8_t picture[] = {0, 0, 0, 1};
    CompressedFrame record;
    record.isKeyFrame = isKeyFrame;
    record.counter = number;
    record.picture = picture;
    const Common::BufferHandle buffer = Common::Buffer::create(record.recordSize());
    record.write(buffer->getData());
    return Common::Frame::create(Common::VideoDataType::create(8, 4, 4, 2, Common::VideoFormat::Monochrome),
                                 buffer, time, number);
}
