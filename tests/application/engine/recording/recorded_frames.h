#pragma once

#include "application/engine/recording/file_sink.h"
#include "common/data/video_data_type.h"
#include "tests/h264_record.h"

#include <atomic>
#include <functional>

/// Reads a recording whose frames are created when they are read. There are 100 frames per second, and each
/// is filled with its number.
struct RecordedFrames : Ostrel::FileSink {
    /// 2024-05-01 13:45:12.5
    static constexpr Common::Timestamp firstTime{133590447125000000};
    static constexpr std::int64_t distance = Common::Timestamp::ticksPerSecond / 100;

    RecordedFrames() : FileSink({memoryFormat, "", 0, false, false}, Ostrel::Operation::Review) {}

    /// Called before a frame is read. If it throws an exception, reading the frame throws it, too.
    std::function<void(std::uint64_t number)> onRead;
    std::atomic<int> readFrames = 0;
    /// Frames from this number on can't be read.
    std::uint64_t firstMissing = ~std::uint64_t(0);
    /// Frames from this number on have a different format.
    std::uint64_t firstChanged = ~std::uint64_t(0);
    /// True for H.264 frames. Without `gradualRefreshInterval`, none of them is a key frame.
    bool isH264 = false;
    /// Frames from one H.264 key frame to the next, each of which only starts to refresh the picture; 0:
    /// there are no key frames.
    std::uint64_t gradualRefreshInterval = 0;

    static Common::Timestamp timeOf(std::uint64_t number) {
        return firstTime + distance * std::int64_t(number);
    }
    static Common::DataTypeHandle dataType() {
        return Common::VideoDataType::create(8, 4, 4, 2, Common::VideoFormat::Monochrome);
    }

    bool supportsReview() override { return true; }
    bool openForReading(const QString&) override { return true; }
    bool closeReading() override { return true; }
    bool frameNumberAtTime(int, Common::Timestamp time, std::uint64_t* number,
                           Common::Timestamp* found) override {
        *number = time < firstTime ? 0 : std::uint64_t((time - firstTime) / distance);
        if (found)
            *found = timeOf(*number);
        return true;
    }
    bool frameTime(int, std::uint64_t number, Common::Timestamp* time) override {
        if (number >= firstMissing)
            return false;
        *time = timeOf(number);
        return true;
    }
    Common::FrameHandle readFrame(int, std::uint64_t number) override {
        ++readFrames;
        if (onRead)
            onRead(number);
        if (number >= firstMissing)
            return {};
        if (isH264)
            return h264Record(number, gradualRefreshInterval != 0 && number % gradualRefreshInterval == 0,
                              timeOf(number),
                              number % std::max<std::uint64_t>(gradualRefreshInterval, 1) == 0);
        const Common::BufferHandle buffer = Common::Buffer::create(8);
        std::fill_n(buffer->getData(), 8, std::uint8_t(number));
        static const auto other = Common::VideoDataType::create(8, 2, 2, 4, Common::VideoFormat::Monochrome);
        return Common::Frame::create(number < firstChanged ? dataType() : other, buffer, timeOf(number),
                                     number);
    }
};
