#pragma once

#include "application/engine/cameras/preroll_frames.h"

#include <cstdint>
#include <deque>
#include <map>
#include <set>

namespace Ostrel {

/// The frames of a recording that are waiting to be written or, for a recording in memory, its latest frames
/// (a "store").
///
/// This class decides which frames are taken, depending on free memory, on pauses, and on whether a frame can
/// be decoded later. After a pause, and at the beginning of a store, it also keeps the earlier frames that
/// are needed to decode the first one. They are marked as `CameraFrame::Preroll`.
///
/// There is no lock. Frames that leave the queue are returned, so that the caller can release them after
/// unlocking its own mutex.
class RecordQueue {
public:
    using Frames = PrerollFrames::Frames;

    /// A queue that isn't a store may always hold `minCapacity` bytes, even if other programs fill the
    /// memory, because a drive writes so few frames immediately.
    RecordQueue(bool isStore, std::uint64_t minCapacity);

    struct Memory {
        bool isShort = false;
        /// Maximum size of a store in bytes; 0: no limit.
        std::uint64_t limit = 0;
    };
    enum class AddResult { Added, Paused, Dropped };
    /// Adds a frame, unless it is skipped. If the memory is full, a store removes its oldest frames, and adds
    /// them to `removed`.
    AddResult add(const CameraFrame::Handle& frame, const Memory& memory, Frames& removed);
    void togglePause(CameraKey camera);

    /// For a store that gets no more frames: adds the removed frames again that are needed to decode the
    /// remaining ones.
    void restoreNeededFrames();

    /// Returns the next frame to write, or null if all frames have been written.
    CameraFrame::Handle next() const;
    /// Marks the frame returned by `next` as written, and removes and returns it. A store keeps the frame and
    /// returns null, because an error may not appear before the files are closed.
    CameraFrame::Handle endNext();
    /// Marks all frames of a store as not written.
    void rewind() { m_written = 0; }
    Frames takeAll();

    const Frames& frames() const { return m_frames; }
    /// Returns true if a store has removed frames.
    bool hasRemovedFrames() const { return !m_removedFrames.empty(); }
    std::size_t waiting() const { return m_frames.size() - m_written; }
    std::uint64_t frameCount(CameraKey camera) const;

private:
    void push(const CameraFrame::Handle& frame, const Memory& memory, Frames& removed);
    CameraFrame::Handle takeFirst();

    const bool m_isStore;
    const std::uint64_t m_minCapacity;
    Frames m_frames;
    std::size_t m_written = 0;
    std::uint64_t m_bytes = 0;
    std::map<CameraKey, std::uint64_t> m_frameCounts;
    std::set<CameraKey> m_paused;
    /// Frames that were skipped since the last one that was added.
    std::map<CameraKey, PrerollFrames> m_skippedFrames;
    /// Removed frames of a store that may be needed to decode its first ones.
    std::map<CameraKey, PrerollFrames> m_removedFrames;
};

} // namespace Ostrel
