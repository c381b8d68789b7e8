#pragma once

#include "common/system/raise.h"

namespace Ostrel {

/// What a message is about, so that it can be taken back: a camera's key, or one of these.
using MessageTopic = std::uint64_t;
constexpr MessageTopic openRecordingTopic = ~MessageTopic(0);
/// For renaming a camera, a group or a recording: each attempt dismisses the messages about the previous one.
constexpr MessageTopic renameTopic = ~MessageTopic(1);
constexpr MessageTopic finishRecordingTopic = ~MessageTopic(2);

// From any thread.

/// Logs the message with the calling line and shows it to the user.
void showMessage(Common::Log::Level level, const std::string& message,
                 std::source_location where = std::source_location::current());
void showMessage(Common::Log::Level level, const std::string& message, MessageTopic topic,
                 std::source_location where = std::source_location::current());
/// Removes the messages about `topic` from the windows, because it is in order again.
void dismissMessages(MessageTopic topic);

} // namespace Ostrel
