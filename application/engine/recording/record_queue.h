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

    /// A queue that isn't a store may always hold so many bytes: other programs may fill the memory, but
    /// what the drive takes at once is no backlog.
    RecordQueue(bool isStore, std::uint64_t minCapacity);

    struct Memory {
        bool isShort = false;
        /// Of a store, in bytes; 0: none.
        std::uint64_t limit = 0;
    };
    enum class AddResult { Added, Paused, Dropped };
    /// A store makes room for each frame with its oldest ones.
    AddResult add(const CameraFrame::Handle& frame, const Memory& memory, Frames& removed);
    void togglePause(CameraKey camera);

    /// For a store that takes no more frames: those that had to make room, but that later ones need, come
    /// back.
    void restoreNeededFrames();

    /// Null: all are written.
    CameraFrame::Handle next() const;
    /// In a store the frame stays, for an error may show as late as when the files are closed.
    CameraFrame::Handle endNext();
    /// All of a store are still to be written.
    void rewind() { m_written = 0; }
    Frames takeAll();

    const Frames& frames() const { return m_frames; }
    /// Whether a store had more frames once.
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
    /// Those since the last one that was taken.
    std::map<CameraKey, PrerollFrames> m_skippedFrames;
    /// Those before the first one of a store.
    std::map<CameraKey, PrerollFrames> m_removedFrames;
};

} // namespace Ostrel
