#pragma once

#include <QMetaType>

namespace Ostrel {

/// What a click on a camera selects, depending on the keys that are held down.
enum class SelectionType : int {
    None = 0,
    /// Ctrl
    Toggle = 1,
    Single = 2,
    /// Shift
    Range = 3,
    /// Ctrl and Shift
    AddRange = 4,
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::SelectionType)
