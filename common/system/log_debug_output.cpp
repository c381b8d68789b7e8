#include "common/system/log_debug_output.h"

#include "common/system/mutex.h"
#include "common/system/raise.h"

#include <cstdio>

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
        std::fwrite(line.data(), 1, line.size(), stderr);
    } catch (...) {
        // A log that fails must not stop what it reports on.
    }
}

} // namespace Common
