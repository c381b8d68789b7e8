#pragma once

namespace DeviceDriver {

/// Returns true if dialogs can be shown, which requires a screen and the main thread.
bool canShowDialogs();

/// Creates Qt's application object if the host has none. It exists until the process ends.
void ensureApplication();

} // namespace DeviceDriver
