#pragma once

#include "common/system/timestamp.h"

#include <optional>
#include <vector>

namespace Mp4 {

/// How fast frames were taken, by the distances between them. Pauses don't count.
class FilmSpeed {
public:
    void add(Common::Timestamp frame);
    /// Frames a second; nothing while that isn't known.
    std::optional<double> rate() const;

private:
    Common::Timestamp m_last;
    std::vector<std::int64_t> m_distances;
};

} // namespace Mp4
