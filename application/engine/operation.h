#pragma once

#include <QMetaType>

#include <cstdint>

namespace Ostrel {

/// What a camera or a file format is being used for.
enum class Operation : std::int32_t {
    None = 0,
    Live = 1,
    Record = 2,
    Review = 3,
    Export = 4,
    /// Passed to `OperationManager::sigStopOperation` once, with camera 0, when recording ends. The last
    /// frames may still have to be written. Not reported when the next recording takes over automatically.
    StoppingRecord = 5,
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::Operation)
