#pragma once

#include "common/data/frame.h"

#include <QMetaType>

// The types that signals carry from thread to thread and that have no Qt in their own
// headers. All others are declared beside the type.
Q_DECLARE_METATYPE(Common::FrameHandle)
Q_DECLARE_METATYPE(Common::Timestamp)
Q_DECLARE_METATYPE(Common::Conversion::Sequence)

namespace Ostrel {

/// By the names under which signals and stored settings know them; the application does it.
void registerMetaTypes();

} // namespace Ostrel
