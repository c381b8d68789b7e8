#pragma once

namespace Ostrel {

/// How much of the machine's memory is in use, in percent: the larger of physical memory alone
/// and with swap. From any thread, for every frame.
double usedMemoryPercent();

} // namespace Ostrel
