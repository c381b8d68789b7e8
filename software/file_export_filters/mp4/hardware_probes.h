#pragma once

#include <QString>

/// Whether films can be encoded on this computer's hardware, and what the user reads about it.
/// Each call tries it anew, which may take a moment.
namespace Mp4 {

bool quickSyncAvailable();
QString quickSyncStatusIcon();
QString quickSyncStatusText(bool serverHosted);

// With H.265, or else H.264.
bool nvencAvailable(bool h265);
QString nvencStatusIcon(bool h265);
QString nvencStatusText(bool h265);

} // namespace Mp4
