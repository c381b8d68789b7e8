/*
 * Keeps decoded pictures in a queue, oldest first, and drops them from the front once their summed
 * buffer sizes exceed the capacity.
 */
#include "software/conversion_filters/h264cvt/picture_store.h"

#include <algorithm>

namespace Common::ConversionFilter {

void PictureStore::add(std::uint64_t number, Timestamp time, const AVFrame& picture, std::size_t toCome,
                       bool keepsOthers) {
    const std::size_t capacity = keepsOthers ? maxSize : 0;
    std::size_t size = 0;
    for (const AVBufferRef* plane : picture.buf)
        size += plane ? plane->size : 0;
    // A capacity of 0 skips a picture whenever others follow it. With 3 MiB pictures and 64 MiB,
    // 21 to come need 66 MiB, so this one is skipped; with 20 it is stored.
    if ((toCome > 0 && size * (toCome + 1) > capacity) || find(number, time))
        return;
    m_entries.push_back({number, time, AvPointer<AVFrame>(checkAllocated(av_frame_clone(&picture))), size});
    m_size += size;
    // The newest entry stays even if it alone exceeds the capacity.
    for (; m_size > capacity && m_entries.size() > 1; m_entries.pop_front())
        m_size -= m_entries.front().size;
}

const AVFrame* PictureStore::find(std::uint64_t number, Timestamp time) const {
    const auto found = std::find_if(m_entries.begin(), m_entries.end(), [&](const Entry& entry) {
        return entry.number == number && entry.time == time;
    });
    return found == m_entries.end() ? nullptr : found->picture.get();
}

} // namespace Common::ConversionFilter
