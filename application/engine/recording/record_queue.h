#pragma once

#include "application/engine/cameras/preroll_frames.h"

#include <cstdint>
#include <deque>
#include <map>
#include <set>

namespace Ostrel {

/// The frames of a recording on their way to the drive, or the store of the latest ones when it
/// runs in memory. It decides which frames are taken: by the memory, by pauses, and by what can be
/// shown later. What the first frame behind a pause, or the first one of a store, needs of those
/// before it comes along as `CameraFrame::Preroll`.
///
/// It has no lock. What leaves it goes to the caller, who releases it without his.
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
