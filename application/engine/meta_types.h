#pragma once

#include "common/data/frame.h"

#include <QMetaType>

// Types that signals pass between threads, and whose own headers don't use Qt. Other types are declared as
// meta types in their own headers.
Q_DECLARE_METATYPE(Common::FrameHandle)
Q_DECLARE_METATYPE(Common::Timestamp)
Q_DECLARE_METATYPE(Common::Conversion::Sequence)

namespace Ostrel {

/// Registers the names by which signals and stored settings refer to these types. `Application` calls this
/// function.
void registerMetaTypes();

} // namespace Ostrel
