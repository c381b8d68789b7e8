#pragma once

namespace Common {

/// Writes the messages of FFmpeg's libraries to our log instead of the standard error output, for the whole
/// process. Fatal messages are logged as errors. All others are logged only if debug logging is enabled.
/// Without a log, as in modules, all messages are discarded.
void logMessagesOfFfmpeg();

} // namespace Common
