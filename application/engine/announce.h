#pragma once

#include "common/system/raise.h"

namespace Ostrel {

/// What a message is about, so that it can be taken back: a camera's key, or one of these.
using Matter = std::uint64_t;
constexpr Matter openingOfRecording = ~Matter(0);
/// Of a camera, a group or a recording: each attempt settles what was said of the one before.
constexpr Matter renaming = ~Matter(1);
constexpr Matter endOfRecording = ~Matter(2);

// From any thread.

/// Logs the message with the calling line and shows it to the user.
void announce(Common::Log::Level level, const std::string& message,
              std::source_location where = std::source_location::current());
void announce(Common::Log::Level level, const std::string& message, Matter matter,
              std::source_location where = std::source_location::current());
/// The matter is in order again: the windows take back what they say of it.
void settle(Matter matter);

} // namespace Ostrel
