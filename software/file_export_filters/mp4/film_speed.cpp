/*
 * Estimates the frame rate as the mean over the distances that are not pauses, judged against
 * their median.
 */
#include "software/file_export_filters/mp4/film_speed.h"

#include <algorithm>

namespace Mp4 {

void FilmSpeed::add(Common::Timestamp frame) {
    // A clock that was set back tells nothing.
    if (m_last != Common::Timestamp() && frame > m_last)
        m_distances.push_back(frame - m_last);
    m_last = frame;
}

std::optional<double> FilmSpeed::rate() const {
    if (m_distances.empty())
        return {};
    std::vector<std::int64_t> distances = m_distances;
    const auto middle = distances.begin() + std::ptrdiff_t((distances.size() - 1) / 2);
    std::nth_element(distances.begin(), middle, distances.end());
    // The median itself passes this limit, so count and sum end up above zero. With a median of
    // 0.04 s the limit is 1 s; with 2 s it is 10 s.
    const std::int64_t longest = std::max(5 * *middle, Common::Timestamp::ticksPerSecond);
    std::int64_t count = 0, sum = 0;
    for (const std::int64_t distance : distances)
        if (distance <= longest) {
            ++count;
            sum += distance;
        }
    return double(count) * Common::Timestamp::ticksPerSecond / double(sum);
}

} // namespace Mp4
