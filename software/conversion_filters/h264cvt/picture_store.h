#pragma once

#include "common/ffmpeg/av_pointer.h"
#include "common/system/timestamp.h"

#include <cstdint>
#include <deque>

namespace Common::ConversionFilter {

/// The pictures that were decoded last: the latest for whoever asks for it again, those before it
/// for steps back.
class PictureStore {
public:
    /// Shares the picture's memory. One that would soon have to go, as so many others are to come, isn't
    /// taken: decoders are faster when they get their memory back at once.
    void add(std::uint64_t number, Timestamp time, const AVFrame& picture, std::size_t toCome,
             bool keepsOthers);
    /// Null before the first one.
    const AVFrame* latest() const { return m_entries.empty() ? nullptr : m_entries.back().picture.get(); }
    /// Null when it isn't there. A picture of another recording has another time.
    const AVFrame* find(std::uint64_t number, Timestamp time) const;

private:
    static constexpr std::size_t maxSize = 64 * 1024 * 1024;

    struct Entry {
        std::uint64_t number;
        Timestamp time;
        AvPointer<AVFrame> picture;
        std::size_t size;
    };
    std::deque<Entry> m_entries;
    std::size_t m_size = 0;
};

} // namespace Common::ConversionFilter
