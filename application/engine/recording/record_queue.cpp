#include "application/engine/recording/record_queue.h"

#include "interfaces/compressed_frame.h"

#include <utility>

namespace Ostrel {

namespace {

/// Cameras that compress their frames announce far larger ones.
std::uint64_t sizeOf(const Common::Frame& frame) {
    const Common::BufferHandle bytes = frame.getBuffer();
    return bytes ? bytes->getSize() : 0;
}

} // namespace

RecordQueue::RecordQueue(bool isStore, bool decodes, std::uint64_t alwaysTaken)
    : m_isStore(isStore), m_decodes(decodes), m_alwaysTaken(alwaysTaken) {}

RecordQueue::Answer RecordQueue::add(const CameraFrame::Handle& frame, const Memory& memory,
                                     Entries& removed) {
    const CameraKey camera = frame->cameraKey();
    const Common::Frame& image = *frame->frame();
    const bool isPaused = m_paused.count(camera) > 0;
    if (isPaused && !(m_decodes && CompressedFrame::isOfSeries(image))) {
        m_gaps[camera] = Answer::LeftOut;
        return Answer::LeftOut;
    }
    const bool standsAlone = CompressedFrame::standsAlone(image);
    if (standsAlone)
        m_gaps.erase(camera);
    if (!m_isStore && memory.isShort && m_bytes > m_alwaysTaken)
        m_gaps[camera] = Answer::Lost;
    // Without those behind a gap, up to the next that can be shown, the queue shrinks meanwhile.
    if (const auto gap = m_gaps.find(camera); gap != m_gaps.end())
        return isPaused ? Answer::LeftOut : gap->second;

    const Entry entry{frame, sizeOf(image), isPaused};
    if (m_isStore && isPaused && standsAlone)
        removePassedOver(camera, removed);
    if (m_isStore && (memory.isShort || (memory.limit != 0 && m_bytes >= memory.limit)))
        makeRoom(entry.size, removed);
    push(entry);
    return isPaused ? Answer::LeftOut : Answer::Taken;
}

void RecordQueue::push(const Entry& entry) {
    m_entries.push_back(entry);
    m_bytes += entry.size;
    if (!entry.isPassedOver)
        ++m_frameCounts[entry.frame->cameraKey()];
}

/// Takes it out of the sums.
RecordQueue::Entry RecordQueue::forget(Entry& entry) {
    m_bytes -= entry.size;
    if (!entry.isPassedOver)
        --m_frameCounts[entry.frame->cameraKey()];
    return std::move(entry);
}

/// Until there is room for so many bytes, or nothing is left.
void RecordQueue::makeRoom(std::uint64_t size, Entries& removed) {
    for (std::uint64_t freed = 0; freed < size && !m_entries.empty(); freed += removed.back().size) {
        removed.push_back(forget(m_entries.front()));
        m_entries.pop_front();
    }
}

/// A long pause is to cost a store no more than what the first frame after it needs.
void RecordQueue::removePassedOver(CameraKey camera, Entries& removed) {
    for (auto entry = m_entries.end(); entry != m_entries.begin();) {
        --entry;
        if (entry->frame->cameraKey() != camera)
            continue;
        if (!entry->isPassedOver)
            return;
        removed.push_back(forget(*entry));
        entry = m_entries.erase(entry);
    }
}

void RecordQueue::togglePause(CameraKey camera) {
    if (!m_paused.erase(camera))
        m_paused.insert(camera);
}

const RecordQueue::Entry* RecordQueue::next() const {
    return waiting() > 0 ? &m_entries[m_written] : nullptr;
}

RecordQueue::Entry RecordQueue::endNext() {
    if (m_isStore) {
        ++m_written;
        return {};
    }
    const Entry written = forget(m_entries.front());
    m_entries.pop_front();
    return written;
}

RecordQueue::Entries RecordQueue::removeHeadless(bool decodes) {
    const auto isHead = [decodes](const Entry& entry) {
        return (decodes || !entry.isPassedOver) && CompressedFrame::standsAlone(*entry.frame->frame());
    };
    // Some cameras never send a key frame, and renew the picture bit by bit.
    std::set<CameraKey> withHead;
    for (const Entry& entry : m_entries)
        if (!withHead.count(entry.frame->cameraKey()) && isHead(entry))
            withHead.insert(entry.frame->cameraKey());

    std::map<CameraKey, bool> canBeShown;
    Entries removed, kept;
    for (Entry& entry : m_entries) {
        const CameraKey camera = entry.frame->cameraKey();
        bool& isShown = canBeShown.try_emplace(camera, !withHead.count(camera)).first->second;
        if (entry.isPassedOver && !decodes)
            isShown = false;
        else if (isHead(entry))
            isShown = true;
        if (isShown)
            kept.push_back(std::move(entry));
        else
            removed.push_back(forget(entry));
    }
    m_entries.swap(kept);
    return removed;
}

RecordQueue::Entries RecordQueue::takeAll() {
    m_written = 0;
    m_bytes = 0;
    m_frameCounts.clear();
    return std::exchange(m_entries, {});
}

std::uint64_t RecordQueue::frameCount(CameraKey camera) const {
    const auto found = m_frameCounts.find(camera);
    return found == m_frameCounts.end() ? 0 : found->second;
}

} // namespace Ostrel
