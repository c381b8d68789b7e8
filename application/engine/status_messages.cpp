/*
 * Sends each message to the log and, if there is an application object, also to its status line.
 */
#include "application/engine/status_messages.h"

#include "application/engine/application.h"

namespace Ostrel {

void showMessage(Common::Log::Level level, const std::string& message, std::source_location where) {
    showMessage(level, message, 0, where);
}

void showMessage(Common::Log::Level level, const std::string& message, MessageTopic topic,
                 std::source_location where) {
    // Comes first because it doesn't need the application object, so the message is reported even
    // without one.
    Common::report(level, message, where);
    // The cast requires that `Application::Status` numbers its values like `Common::Log::Level`.
    if (const auto application = theApplication)
        application->logMessage(static_cast<Application::Status>(level), QString::fromStdString(message),
                                topic);
}

void dismissMessages(MessageTopic topic) {
    if (const auto application = theApplication)
        emit application->sigMessagesDismissed(topic);
}

} // namespace Ostrel
