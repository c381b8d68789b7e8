#pragma once

#include <QString>

/// Checks whether this computer's hardware can encode videos, and returns the texts about it for the user.
/// Each call tries the hardware again, which can take a moment.
namespace Mp4 {

bool quickSyncAvailable();
QString quickSyncStatusIcon();
QString quickSyncStatusText(bool serverHosted);

// For H.265 if `h265` is true, otherwise for H.264.
bool nvencAvailable(bool h265);
QString nvencStatusIcon(bool h265);
QString nvencStatusText(bool h265);

} // namespace Mp4
