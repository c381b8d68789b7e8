#pragma once

#include "application/engine/cameras/camera_frame.h"
#include "tests/h264_record.h"

#include <boost/make_shared.hpp>

#include <optional>
#include <vector>

/// A camera whose frames may depend on earlier ones. Its first frame has the number 0.
struct KeyFrameCamera {
    const char* name;
    /// Number of frames from one key frame to the next; 0: the camera sends uncompressed images.
    std::uint64_t keyFrames;
    /// True if all key frames but the first only start to refresh the picture.
    bool refreshesGradually = false;

    Ostrel::CameraFrame::Handle frame(std::uint64_t number, Ostrel::CameraKey key = 3) const {
        using namespace Common;
        const Timestamp time{std::int64_t(number)};
        return boost::make_shared<Ostrel::CameraFrame>(
            Ostrel::CameraFrame::Live,
            keyFrames == 0 ? Frame::create(VideoDataType::create(8, 4, 4, 2, VideoFormat::Monochrome),
                                           Buffer::create(8), time, number)
                           : h264Record(number, number % keyFrames == 0, time,
                                        refreshesGradually && number % keyFrames == 0 && number > 0),
            key);
    }

    /// Returns the numbers of those frames, in order, whose picture is complete and that aren't
    /// `CameraFrame::Preroll`.
    template <typename Frames>
    static std::vector<std::uint64_t> shown(const Frames& frames) {
        std::vector<std::uint64_t> numbers;
        std::optional<std::uint64_t> last;
        bool isBegun = false, isPictureComplete = false;
        for (const Ostrel::CameraFrame::Handle& frame : frames) {
            const std::uint64_t number = frame->frame()->getFrameNumber();
            const auto record = CompressedFrame::read(*frame->frame());
            if (record && last && number != *last + 1)
                isBegun = isPictureComplete = false;
            if (!record || record->isKeyFrame) {
                isPictureComplete = isBegun || !record || !record->startsGradualRefresh();
                isBegun = true;
            }
            last = number;
            if (isPictureComplete && frame->source() != Ostrel::CameraFrame::Preroll)
                numbers.push_back(number);
        }
        return numbers;
    }

    /// Returns the numbers from `first` up to, but not including, `end`.
    static std::vector<std::uint64_t> range(std::uint64_t first, std::uint64_t end) {
        std::vector<std::uint64_t> numbers;
        for (; first < end; ++first)
            numbers.push_back(first);
        return numbers;
    }
};

/// Cameras with key frames every 0.5, 5 and 16 seconds at 25 frames per second, and other typical cameras.
constexpr KeyFrameCamera keyFrameCameras[] = {{"plain", 0},  {"0.5 s", 12},         {"5 s", 125},
                                              {"16 s", 400}, {"gradual", 30, true}, {"single", 1'000'000}};
