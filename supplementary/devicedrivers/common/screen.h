#pragma once

namespace DeviceDriver {

/// Whether dialogs can be shown: a program with a screen calls from its main thread.
bool canShowDialogs();

/// Makes Qt's application in a host that has none. It lasts as long as the process.
void ensureApplication();

} // namespace DeviceDriver
