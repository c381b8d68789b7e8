#include "common/system/log_debug_output.h"

#include "common/system/mutex.h"
#include "common/system/raise.h"

#include <cstdio>
#include <poll.h>
#include <unistd.h>

namespace Common {

struct LogDebugOutput::Impl {
    Mutex mutex;
    bool timestamped = false;
    Bastra::String logName;
};

LogDebugOutput::LogDebugOutput(bool timestamped) : m_impl(new Impl) {
    m_impl->timestamped = timestamped;
}
LogDebugOutput::~LogDebugOutput() = default;

void LogDebugOutput::setName(const Bastra::String& logName) {
    const Mutex::ScopedLock lock(m_impl->mutex);
    m_impl->logName = logName;
}

void LogDebugOutput::write(const Log::Item& item) {
    try {
        const Mutex::ScopedLock lock(m_impl->mutex);
        std::string line;
        if (m_impl->timestamped)
            line = text(Timestamp::now().toLocalString(6), " ");
        else if (!item.file.empty())
            line = text(item.file, "(", item.line, "): ");
        line += text(Log::levelName(item.level), " ", item.message);
        if (!m_impl->logName.empty())
            line += text(" (", m_impl->logName, ")");
        line += "\n";
        // Only write if this can't block or fail: the terminal may be stopped, or the program that reads the
        // output may have exited.
        pollfd output{STDERR_FILENO, POLLOUT, 0};
        if (::poll(&output, 1, 0) == 1 && output.revents == POLLOUT)
            std::fwrite(line.data(), 1, line.size(), stderr);
    } catch (...) {
        // A failure of the log must not affect the code that uses it.
    }
}

} // namespace Common
