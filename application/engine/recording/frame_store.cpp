/*
 * Holds numbered copies of recorded frames for each camera and finds them by number or time. `add`
 * also notes where a camera's times jump back, which splits its frames into stretches that
 * `frameNumberAtTime` can search by halving. Successful lookups move one position per camera, from
 * which a request for the next frame continues. The public methods share a mutex that isn't
 * recursive, so they must not call each other while they hold it.
 */
#include "application/engine/recording/frame_store.h"

#include "common/data/index_at_time.h"

#include <boost/make_shared.hpp>

#include <algorithm>

namespace Ostrel {

void FrameStore::clear() {
    std::lock_guard lock(m_mutex);
    m_streams.clear();
}

void FrameStore::add(CameraKey camera, const Common::FrameHandle& frame) {
    std::lock_guard lock(m_mutex);
    auto& [frames, stretches, position] = m_streams[camera];
    const auto numbered = Common::Frame::create(frame->getDataType(), frame->getBuffer(), {}, 0);
    numbered->copyMetadataFrom(frame, Common::defaultAllocator);
    // The new frame isn't in `frames` yet, so the current size is its index.
    numbered->setFrameNumber(frames.size());
    // With the times 10, 20, 30, 15, 25, the fourth frame is earlier than the one before it, and
    // `stretches` becomes {0, 3}. Equal times don't start a new stretch.
    if (!frames.empty() && numbered->getTimestamp() < frames.back()->getTimestamp())
        stretches.push_back(frames.size());
    frames.push_back(numbered);
}

Lumetra::ExportFilter::CameraDataList FrameStore::cameraData(const CameraDescriptions& cameras) const {
    std::lock_guard lock(m_mutex);
    if (m_streams.empty())
        return {};
    const auto list = boost::make_shared<std::vector<Lumetra::ExportFilter::CameraDataHandle>>();
    for (const auto& [key, stream] : m_streams) {
        const auto known = cameras.find(key);
        const auto data = known == cameras.end()
                              ? boost::make_shared<Lumetra::ExportFilter::CameraData>()
                              : boost::make_shared<Lumetra::ExportFilter::CameraData>(known->second);
        // Streams are numbered in ascending order of the camera keys.
        // `MemoryFileSink::openForReading` builds its list from a sorted set without the cameras
        // that have no frames, and the two orders must stay the same.
        data->stream = std::int32_t(list->size());
        data->frameCount = stream.frames.size();
        // Search all frames, because the clock may have been set back during the recording.
        const auto [first, last] =
            std::ranges::minmax_element(stream.frames, {}, &Common::Frame::getTimestamp);
        // There is always a first and last frame here, because `add` creates a stream only
        // together with a frame.
        data->firstTime = (*first)->getTimestamp();
        data->lastTime = (*last)->getTimestamp();
        data->dataType = stream.frames.front()->getDataType();
        // The frames are kept as they arrived, so there is no compression module.
        data->compression = boost::make_shared<Common::CompressionInfo>();
        list->push_back(data);
    }
    return list;
}

Common::FrameHandle FrameStore::frame(CameraKey camera, std::uint64_t number) {
    std::lock_guard lock(m_mutex);
    const auto found = m_streams.find(camera);
    if (found == m_streams.end())
        return {};
    Stream& stream = found->second;
    // The largest number asks for the frame after the current position: after frame 4, it means
    // frame 5. At the end, the position stays unchanged and the result is null.
    if (number == std::uint64_t(-1))
        number = stream.position + 1;
    if (number >= stream.frames.size())
        return {};
    stream.position = number;
    return stream.frames[number];
}

bool FrameStore::frameTime(CameraKey camera, std::uint64_t number, Common::Timestamp* time) {
    std::lock_guard lock(m_mutex);
    const auto found = m_streams.find(camera);
    if (found == m_streams.end() || number >= found->second.frames.size())
        return false;
    found->second.position = number;
    if (time)
        *time = found->second.frames[number]->getTimestamp();
    return true;
}

bool FrameStore::frameNumberAtTime(CameraKey camera, Common::Timestamp time, std::uint64_t* number,
                                   Common::Timestamp* frameTime) {
    std::lock_guard lock(m_mutex);
    const auto found = m_streams.find(camera);
    if (found == m_streams.end())
        return false;
    const auto& [frames, stretches, position] = found->second;
    // One past the last frame of a stretch: 3 and 5 for the stretches {0, 3} of five frames.
    const auto endOf = [&](std::size_t stretch) {
        return stretch + 1 < stretches.size() ? stretches[stretch + 1] : frames.size();
    };
    const auto ticksAt = [&](std::size_t frame) {
        return std::uint64_t(frames[frame]->getTimestamp().ticks());
    };
    const std::size_t stretch =
        Common::indexAtTime(stretches.size(), std::uint64_t(time.ticks()), [&](std::size_t index) {
            return std::pair(ticksAt(stretches[index]), ticksAt(endOf(index) - 1));
        });
    // The search starts after the stretch's first frame, so stepping back by one never leaves the
    // stretch. If its times are 10, 20, 30 from index 0, time 25 stops at index 2 and gives frame
    // 1, while time 5 stops at index 1 and gives frame 0.
    const auto later = std::ranges::upper_bound(frames.begin() + std::ptrdiff_t(stretches[stretch]) + 1,
                                                frames.begin() + std::ptrdiff_t(endOf(stretch)), time, {},
                                                &Common::Frame::getTimestamp);
    const std::uint64_t foundNumber = std::uint64_t(later - frames.begin() - 1);
    found->second.position = foundNumber;
    if (number)
        *number = foundNumber;
    if (frameTime)
        *frameTime = frames[foundNumber]->getTimestamp();
    return true;
}

} // namespace Ostrel
