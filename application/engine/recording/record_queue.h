#pragma once

#include "application/engine/cameras/camera_frame.h"

#include <cstdint>
#include <deque>
#include <map>
#include <set>

namespace Ostrel {

/// The frames of a recording on their way to the drive, or the store of the latest ones when it
/// runs in memory. It decides which frames are taken: by the memory, by pauses, and by what can be
/// shown later, for pictures of H.264 need those before them.
///
/// It has no lock. What leaves it goes to the caller, who releases it without his.
class RecordQueue {
public:
    struct Entry {
        CameraFrame::Handle frame;
        std::uint64_t size = 0;
        /// Came in a pause: it is only decoded, for those after it.
        bool isPassedOver = false;
    };
    using Entries = std::deque<Entry>;

    /// With `decodes` the frames become pictures when they are written. A queue that isn't a store may
    /// always hold so many bytes: other programs may fill the memory, but what the drive takes at once
    /// is no backlog.
    RecordQueue(bool isStore, bool decodes, std::uint64_t alwaysTaken);

    struct Memory {
        bool isShort = false;
        /// Of a store, in bytes; 0: none.
        std::uint64_t limit = 0;
    };
    enum class Answer { Taken, LeftOut, Lost };
    /// A store makes room for each frame with its oldest ones.
    Answer add(const CameraFrame::Handle& frame, const Memory& memory, Entries& removed);
    void togglePause(CameraKey camera);

    /// Null: all are written.
    const Entry* next() const;
    /// In a store the frame stays, for an error may show as late as when the files are closed.
    Entry endNext();
    /// All of a store are still to be written.
    void rewind() { m_written = 0; }
    /// Takes out what couldn't be shown because a frame before it is missing.
    Entries removeHeadless(bool decodes);
    Entries takeAll();

    const Entries& entries() const { return m_entries; }
    std::size_t waiting() const { return m_entries.size() - m_written; }
    /// Without those passed over.
    std::uint64_t frameCount(CameraKey camera) const;

private:
    void makeRoom(std::uint64_t size, Entries& removed);
    void removePassedOver(CameraKey camera, Entries& removed);
    void push(const Entry& entry);
    Entry forget(Entry& entry);

    const bool m_isStore;
    const bool m_decodes;
    const std::uint64_t m_alwaysTaken;
    Entries m_entries;
    std::size_t m_written = 0;
    std::uint64_t m_bytes = 0;
    std::map<CameraKey, std::uint64_t> m_frameCounts;
    std::set<CameraKey> m_paused;
    /// Those whose last frame wasn't taken, and why.
    std::map<CameraKey, Answer> m_gaps;
};

} // namespace Ostrel
