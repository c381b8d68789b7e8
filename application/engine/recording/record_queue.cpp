#include "application/engine/recording/record_queue.h"

#include <utility>

namespace Ostrel {

namespace {

/// Cameras that compress their frames announce far larger ones.
std::uint64_t sizeOf(const CameraFrame::Handle& frame) {
    const Common::BufferHandle bytes = frame->frame()->getBuffer();
    return bytes ? bytes->getSize() : 0;
}

} // namespace

RecordQueue::RecordQueue(bool isStore, std::uint64_t alwaysTaken)
    : m_isStore(isStore), m_alwaysTaken(alwaysTaken) {}

RecordQueue::Answer RecordQueue::add(const CameraFrame::Handle& frame, const Memory& memory,
                                     Frames& removed) {
    EarlierFrames& leftOut = m_leftOut[frame->cameraKey()];
    if (m_paused.count(frame->cameraKey())) {
        leftOut.add(frame);
        return Answer::LeftOut;
    }
    const Frames& needed = leftOut.neededBy(frame);
    if (!m_isStore && memory.isShort && m_bytes > m_alwaysTaken)
        leftOut.breakOff();
    // Without those behind a gap, up to the next that can be shown, the queue shrinks meanwhile.
    if (!leftOut.areWhole())
        return Answer::Lost;
    for (const CameraFrame::Handle& earlier : needed)
        push(earlier, memory, removed);
    leftOut.clear();
    push(frame, memory, removed);
    return Answer::Taken;
}

void RecordQueue::push(const CameraFrame::Handle& frame, const Memory& memory, Frames& removed) {
    const std::uint64_t size = sizeOf(frame);
    if (m_isStore && (memory.isShort || (memory.limit != 0 && m_bytes >= memory.limit)))
        for (std::uint64_t freed = 0; freed < size && !m_frames.empty(); freed += sizeOf(removed.back())) {
            removed.push_back(takeFirst());
            m_madeRoom[removed.back()->cameraKey()].add(removed.back());
        }
    m_frames.push_back(frame);
    m_bytes += size;
    ++m_frameCounts[frame->cameraKey()];
}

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

void RecordQueue::complete() {
    std::set<CameraKey> isComplete;
    Frames earlier;
    for (const CameraFrame::Handle& frame : m_frames)
        if (const auto madeRoom = m_madeRoom.find(frame->cameraKey());
            madeRoom != m_madeRoom.end() && isComplete.insert(frame->cameraKey()).second) {
            const Frames& needed = madeRoom->second.neededBy(frame);
            earlier.insert(earlier.end(), needed.begin(), needed.end());
        }
    for (const CameraFrame::Handle& frame : earlier) {
        m_bytes += sizeOf(frame);
        ++m_frameCounts[frame->cameraKey()];
    }
    m_frames.insert(m_frames.begin(), earlier.begin(), earlier.end());
    m_madeRoom.clear();
    m_leftOut.clear();
}

CameraFrame::Handle RecordQueue::next() const {
    return waiting() > 0 ? m_frames[m_written] : nullptr;
}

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
