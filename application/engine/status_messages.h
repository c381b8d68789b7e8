#pragma once

#include "common/system/raise.h"

namespace Ostrel {

/// What a message is about: a camera's key, or one of the constants below. Code that solves the problem
/// passes the topic to `dismissMessages`, so that the status line no longer shows the message.
using MessageTopic = std::uint64_t;
constexpr MessageTopic openRecordingTopic = ~MessageTopic(0);
/// For renaming a camera, a group or a recording: each attempt dismisses the messages about the previous one.
constexpr MessageTopic renameTopic = ~MessageTopic(1);
constexpr MessageTopic finishRecordingTopic = ~MessageTopic(2);

// Thread-safe.

/// Writes a message to the log, with the calling line, and shows it in the status line. Use this to inform
/// the user of something that isn't thrown as an exception, or to report an exception that was caught.
void showMessage(Common::Log::Level level, const std::string& message,
                 std::source_location where = std::source_location::current());
void showMessage(Common::Log::Level level, const std::string& message, MessageTopic topic,
                 std::source_location where = std::source_location::current());
/// Removes the messages about `topic` from the windows, because it is in order again.
void dismissMessages(MessageTopic topic);

} // namespace Ostrel
