#pragma once

#include "common/system/raise.h"

namespace Ostrel {

/// Logs the message with the calling line and shows it to the user. From any thread.
void announce(Common::Log::Level level, const std::string& message,
              std::source_location where = std::source_location::current());

} // namespace Ostrel
