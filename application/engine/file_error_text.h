#pragma once

#include <QString>

namespace CommonQt {

/// Returns the message for a `QFileDevice::FileError`, or an empty string for `NoError`.
QString fileErrorText(int error);

} // namespace CommonQt
