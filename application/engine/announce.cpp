/*
 * Writes messages to the log and passes them on to the application object, or only to the log
 * while there is none.
 */
#include "application/engine/announce.h"

#include "application/engine/application.h"

namespace Ostrel {

void announce(Common::Log::Level level, const std::string& message, std::source_location where) {
    announce(level, message, 0, where);
}

void announce(Common::Log::Level level, const std::string& message, Matter matter,
              std::source_location where) {
    Common::report(level, message, where);
    // The copied pointer keeps the application alive during the call. The cast relies on both
    // enums numbering their levels alike.
    if (const auto application = theApplication)
        application->logMessage(static_cast<Application::Status>(level), QString::fromStdString(message),
                                matter);
}

void settle(Matter matter) {
    if (const auto application = theApplication)
        emit application->sigSettled(matter);
}

} // namespace Ostrel
