#pragma once

namespace Ostrel {

/// Starts the program, runs it and ends it. When it runs already, that one's window comes to
/// the front instead, unless an argument is "-restart".
int runApplication(int argc, char** argv);

} // namespace Ostrel
