#pragma once

namespace Ostrel {

/// Runs the program from start to exit and returns its exit code. If Ostrel is already running, brings that
/// process's window to the front and returns. With the argument "-restart", waits up to 5 seconds for that
/// process to exit instead, and then starts.
int runApplication(int argc, char** argv);

// The steps of `runApplication` that tests and benchmarks also use

/// Sets the application's name and version, the number format, the style, the colors and the window icon.
void nameApplication();

/// Creates the parts of the program in the order in which they depend on each other: the log, the window
/// manager and `WindowDisplays`, the engine's managers, `WindowTimeLine`, and the help. Then restores the
/// cameras, opens the windows that show them, and loads the list of recordings.
///
/// `theApplication` must exist. `runApplication` also installs `MessageBoxes` first, because the engine can
/// ask the user questions during this call.
void initialise();
/// Stops everything that is running, waits until all recorded frames and all settings are written, and
/// destroys `theApplication`.
void shutDown();

} // namespace Ostrel
