#pragma once

namespace Ostrel {

/// Starts the program, runs it and ends it. When it runs already, that one's window comes to
/// the front instead, unless an argument is "-restart".
int runApplication(int argc, char** argv);

// Parts of that

/// Its look, too.
void nameApplication();

// With `theApplication` there:

/// Makes what everything else stands on, then restores cameras and windows.
void initialise();
/// Waits until all recorded frames are written. The application is gone then.
void shutDown();

} // namespace Ostrel
