#pragma once

class QString;

namespace Ostrel {

/// Opens a folder in the desktop's file browser. Shows an error message if this isn't possible.
void showFolder(const QString& path);

} // namespace Ostrel
