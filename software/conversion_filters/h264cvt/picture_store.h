#pragma once

#include "common/ffmpeg/av_pointer.h"
#include "common/system/timestamp.h"

#include <cstdint>
#include <deque>

namespace Common::ConversionFilter {

/// The last decoded pictures. The latest one is kept in case it is requested again, the others for stepping
/// back in a recording.
class PictureStore {
public:
    /// Shares the memory of `picture`. `toCome` is the number of pictures that are about to follow. If they
    /// would push this picture out, doesn't store it, because decoders are faster if their memory is released
    /// immediately.
    void add(std::uint64_t number, Timestamp time, const AVFrame& picture, std::size_t toCome,
             bool keepsOthers);
    /// Returns null before the first picture.
    const AVFrame* latest() const { return m_entries.empty() ? nullptr : m_entries.back().picture.get(); }
    /// Returns null if the picture isn't stored. Pictures of another recording have different times.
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
