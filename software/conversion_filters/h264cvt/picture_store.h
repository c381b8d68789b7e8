#pragma once

#include "common/ffmpeg/av_pointer.h"
#include "common/system/timestamp.h"

#include <cstdint>
#include <deque>

namespace Common::ConversionFilter {

/// The pictures that were decoded last, for steps back.
class PictureStore {
public:
    /// Shares the picture's memory.
    void add(std::uint64_t number, Timestamp time, const AVFrame& picture);
    /// Null when it isn't there. A picture of another recording has another time.
    const AVFrame* find(std::uint64_t number, Timestamp time) const;

private:
    static constexpr std::size_t limit = 64 * 1024 * 1024;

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
