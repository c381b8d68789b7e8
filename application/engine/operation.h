#pragma once

#include <QMetaType>

#include <cstdint>

namespace Ostrel {

/// What a camera, or a file format, is in use for.
enum class Operation : std::int32_t {
    None = 0,
    Live = 1,
    Record = 2,
    Review = 3,
    Export = 4,
    /// Announced once, for camera 0, when a recording begins to stop.
    StoppingRecord = 5,
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::Operation)
