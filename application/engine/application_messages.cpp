/*
 * Passes messages to the log and the user interface, and keeps the gravest status since the last
 * `clearStatus`. `reportMessage` writes to the log and then goes through `logMessage`, which
 * signals each message but changes the status only if it gets worse. Errors are also remembered
 * per thread until `takeReportedError` fetches them.
 */
#include "application/engine/application_impl.h"
#include "common/system/raise.h"

#include <array>

namespace Ostrel {

namespace {

// One text per thread, so an error must be taken on the thread that reported it.
thread_local QString reportedError;

} // namespace

void Application::logMessage(Status status, const QString& text, quint64 topic) {
    emit sigMessageLogged(status, text, topic);
    {
        const std::lock_guard lock(m_impl->statusMutex);
        // A message of equal status doesn't replace the text: after two warnings, the first one
        // stays.
        if (status <= m_impl->status)
            return;
        m_impl->status = status;
        m_impl->statusText = text;
    }
    // Emitted after the lock is released, because a directly connected slot may call `status`,
    // which locks the same mutex.
    emit sigAppStatusChanged(status, text);
}

void Application::clearStatus() {
    {
        const std::lock_guard lock(m_impl->statusMutex);
        m_impl->status = Status::Information;
        m_impl->statusText.clear();
    }
    emit sigAppStatusChanged(Status::Information, {});
    emit sigMessageLogged(Status::Information, {});
}

Application::Status Application::status(QString* text) const {
    const std::lock_guard lock(m_impl->statusMutex);
    if (text)
        *text = m_impl->statusText;
    return m_impl->status;
}

void Application::reportMessage(const int& severity, QString text, QString) {
    // The position is the severity: 0 is an error, 1 a warning and 2 information. Other numbers
    // are ignored.
    static constexpr std::array levels{Common::Log::Error, Common::Log::Warning, Common::Log::Information};
    if (severity < 0 || severity >= static_cast<int>(levels.size()))
        return;
    const Common::Log::Level level = levels[severity];
    if (level == Common::Log::Error)
        reportedError = text;
    Common::report(level, text.toStdString());
    logMessage(static_cast<Status>(level), text);
}

QString Application::takeReportedError() {
    return std::exchange(reportedError, {});
}

std::uint64_t Application::currentTime() {
    return Common::Timestamp::now().ticks();
}

void Application::onLogItem(const Common::Log::Item& item) {
    const bool grave = item.level == Common::Log::Warning || item.level == Common::Log::Error;
    emit sigLogAutoRefresh(grave ? item.level : 0, QString::fromUtf8(item.timestamp.toLocalString(6).c_str()),
                           QString::fromUtf8(item.message.c_str()), {});
}

} // namespace Ostrel
