#pragma once

#include "common/system/raise.h"

namespace Ostrel {

/// What a message is about, so that it can be taken back: a camera's key, or a constant.
using Matter = std::uint64_t;
constexpr Matter openingOfRecording = ~Matter(0);
constexpr Matter endOfRecording = openingOfRecording - 1;

// From any thread.

/// Logs the message with the calling line and shows it to the user.
void announce(Common::Log::Level level, const std::string& message,
              std::source_location where = std::source_location::current());
void announce(Common::Log::Level level, const std::string& message, Matter matter,
              std::source_location where = std::source_location::current());
/// The matter is in order again: the windows take back what they say of it.
void settle(Matter matter);

} // namespace Ostrel
