#pragma once

#include <QString>

namespace CommonQt {

/// What to tell the user about a `QFileDevice::FileError`; empty for none.
QString fileErrorText(int error);

} // namespace CommonQt
