#pragma once

class QString;

namespace Ostrel {

/// In the desktop's own file browser; tells the user when that can't be.
void showFolder(const QString& path);

} // namespace Ostrel
