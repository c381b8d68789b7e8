#pragma once

namespace Common {

/// Has the video libraries tell the log what they notice, as details but for what ends their
/// work, in place of the standard error output. Goes for the whole process.
void logMessagesOfFfmpeg();

} // namespace Common
