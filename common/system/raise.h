#pragma once

#include "common/system/general_exception.h"
#include "common/system/log.h"

#include <source_location>
#include <sstream>
#include <string>

namespace Common {

/// Logs the message as an error of the calling line, then throws it as a `GeneralException`.
[[noreturn]] void raise(const std::string& message,
                        std::source_location where = std::source_location::current());

/// Only throws, for errors that the direct caller catches and reports itself.
[[noreturn]] void raiseUnlogged(const std::string& message,
                                std::source_location where = std::source_location::current());

/// Logs the message with the calling line and passes it to the log's listener. Doesn't throw.
void report(Log::Level level, const std::string& message,
            std::source_location where = std::source_location::current());

/// Returns the text of the exception being handled, whatever its type. Use it in `catch (...)` where
/// exceptions must not leave a thread, a slot or a module.
std::string currentExceptionText();

/// Joins values to a string, formatted as by a stream.
template <typename... Parts>
std::string text(const Parts&... parts) {
    std::ostringstream stream;
    (stream << ... << parts);
    return stream.str();
}

} // namespace Common
