/*
 * Queues camera frames in one of two modes. Normally a frame leaves the queue once it is written,
 * but a store keeps its frames, moves a position past the written ones and drops the oldest when
 * memory runs short. Skipped and dropped frames are remembered per camera, because later frames
 * may need them for decoding. Nothing here takes a lock, so callers must serialize access.
 */
#include "application/engine/recording/record_queue.h"

#include <utility>

namespace Ostrel {

namespace {

/// Returns the actual size of the frame. If the camera compresses its frames, this is much less than the size
/// of its data type.
std::uint64_t sizeOf(const CameraFrame::Handle& frame) {
    const Common::BufferHandle bytes = frame->frame()->getBuffer();
    return bytes ? bytes->getSize() : 0;
}

} // namespace

RecordQueue::RecordQueue(bool isStore, std::uint64_t minCapacity)
    : m_isStore(isStore), m_minCapacity(minCapacity) {}

RecordQueue::AddResult RecordQueue::add(const CameraFrame::Handle& frame, const Memory& memory,
                                        Frames& removed) {
    PrerollFrames& skippedFrames = m_skippedFrames[frame->cameraKey()];
    if (m_paused.count(frame->cameraKey())) {
        skippedFrames.add(frame);
        return AddResult::Paused;
    }
    const Frames& needed = skippedFrames.trimFor(frame);
    // Up to `m_minCapacity` bytes, frames are accepted even if memory is short.
    if (!m_isStore && memory.isShort && m_bytes > m_minCapacity)
        skippedFrames.discardUntilKeyFrame();
    // After a gap, skip all frames until the next one that can be decoded. The queue gets shorter in the
    // meantime.
    if (!skippedFrames.canDecodeNextFrame())
        return AddResult::Dropped;
    // `needed` may refer to the contents of `skippedFrames`, so these are cleared only after the
    // loop.
    for (const CameraFrame::Handle& preroll : needed)
        push(preroll, memory, removed);
    skippedFrames.clear();
    push(frame, memory, removed);
    return AddResult::Added;
}

void RecordQueue::push(const CameraFrame::Handle& frame, const Memory& memory, Frames& removed) {
    const std::uint64_t size = sizeOf(frame);
    // Makes room for the new frame by removing the oldest ones of any camera. For a 5 MB frame and
    // old frames of 2 MB, three are removed. A limit of 0 means no limit. The caller receives the
    // removed frames in `removed`.
    if (m_isStore && (memory.isShort || (memory.limit != 0 && m_bytes >= memory.limit)))
        for (std::uint64_t freed = 0; freed < size && !m_frames.empty(); freed += sizeOf(removed.back())) {
            removed.push_back(takeFirst());
            m_removedFrames[removed.back()->cameraKey()].add(removed.back());
        }
    m_frames.push_back(frame);
    m_bytes += size;
    ++m_frameCounts[frame->cameraKey()];
}

// The queue must not be empty.
CameraFrame::Handle RecordQueue::takeFirst() {
    const CameraFrame::Handle first = m_frames.front();
    m_frames.pop_front();
    m_bytes -= sizeOf(first);
    --m_frameCounts[first->cameraKey()];
    return first;
}

void RecordQueue::togglePause(CameraKey camera) {
    if (!m_paused.erase(camera))
        m_paused.insert(camera);
}

// Puts back the removed frames that each camera's first remaining frame needs. `m_written` isn't
// adjusted, so call this before any frame of a store has been passed by `endNext`.
void RecordQueue::restoreNeededFrames() {
    std::set<CameraKey> isComplete;
    Frames preroll;
    for (const CameraFrame::Handle& frame : m_frames)
        if (const auto removedFrames = m_removedFrames.find(frame->cameraKey());
            removedFrames != m_removedFrames.end() && isComplete.insert(frame->cameraKey()).second) {
            const Frames& needed = removedFrames->second.trimFor(frame);
            preroll.insert(preroll.end(), needed.begin(), needed.end());
        }
    // Counted by hand because `push` could remove frames again to make room.
    for (const CameraFrame::Handle& frame : preroll) {
        m_bytes += sizeOf(frame);
        ++m_frameCounts[frame->cameraKey()];
    }
    m_frames.insert(m_frames.begin(), preroll.begin(), preroll.end());
    for (auto& [camera, frames] : m_removedFrames)
        frames.clear();
    m_skippedFrames.clear();
}

// Leaves the frame in the queue until `endNext` is called. Null if none is waiting.
CameraFrame::Handle RecordQueue::next() const {
    return waiting() > 0 ? m_frames[m_written] : nullptr;
}

// Call only after `next` has returned a frame. The result is null for a store, which still holds
// the frame.
CameraFrame::Handle RecordQueue::endNext() {
    if (!m_isStore)
        return takeFirst();
    ++m_written;
    return {};
}

RecordQueue::Frames RecordQueue::takeAll() {
    m_written = 0;
    m_bytes = 0;
    m_frameCounts.clear();
    return std::exchange(m_frames, {});
}

std::uint64_t RecordQueue::frameCount(CameraKey camera) const {
    const auto found = m_frameCounts.find(camera);
    return found == m_frameCounts.end() ? 0 : found->second;
}

} // namespace Ostrel
