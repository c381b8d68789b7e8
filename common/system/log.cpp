#include "common/system/log.h"

#include "common/system/log_debug_output.h"
#include "common/system/mutex.h"

#include <boost/make_shared.hpp>

#include <cstdlib>
#include <list>
#include <strings.h>
#include <utility>

namespace Common {

struct Log::Impl {
    Mutex mutex; // locked while calling the outputs and the listener
    Bastra::String name;
    std::list<boost::shared_ptr<Output>> outputs;
    Timestamp lastTime;
    Listener listener;
    bool debugEnabled = false;
};

Log::Log(const Bastra::String& name) : m_impl(new Impl) {
    m_impl->name = name;
    const char* debugLogging = std::getenv("VRQ_ENABLE_DEBUG_LOGGING");
    if (debugLogging && strcasecmp(debugLogging, "True") == 0)
        addOutput(boost::make_shared<LogDebugOutput>(true));
}

Log::~Log() = default;

void Log::addOutput(boost::shared_ptr<Output> output) {
    const Mutex::ScopedLock lock(m_impl->mutex);
    output->setName(m_impl->name);
    m_impl->outputs.push_back(std::move(output));
}

void Log::write(Item& item) {
    if (item.level < Information || item.level > Error)
        return;
    const Mutex::ScopedLock lock(m_impl->mutex);
    if (item.timestamp == Timestamp()) {
        item.timestamp = Timestamp::now();
        if (m_impl->lastTime - item.timestamp > Timestamp::ticksPerSecond)
            m_impl->lastTime = {}; // the clock was set back
    }
    const Timestamp earliest = m_impl->lastTime + 10; // one microsecond, the last digit that outputs show
    if (static_cast<std::uint64_t>(item.timestamp.ticks()) < static_cast<std::uint64_t>(earliest.ticks()))
        item.timestamp = earliest;
    m_impl->lastTime = item.timestamp;
    for (const auto& output : m_impl->outputs)
        output->write(item);
}

void Log::notify(const Item& item) {
    const Mutex::ScopedLock lock(m_impl->mutex);
    const Listener listener = m_impl->listener; // a copy, because the listener may replace itself
    try {
        if (listener)
            listener(item);
    } catch (...) {
        // A failure of the log must not affect the code that uses it.
    }
}

void Log::setListener(Listener listener) {
    const Mutex::ScopedLock lock(m_impl->mutex);
    m_impl->listener = std::move(listener);
}

bool Log::debugEnabled() const {
    const Mutex::ScopedLock lock(m_impl->mutex);
    return m_impl->debugEnabled;
}

namespace {

/// Never destroyed, because threads may still log while the process exits.
boost::shared_ptr<Log>& instanceSlot() {
    static auto* const slot = new boost::shared_ptr<Log>;
    return *slot;
}

} // namespace

boost::shared_ptr<Log> Log::instance() {
    return instanceSlot();
}

void Log::setInstance(boost::shared_ptr<Log> log) {
    instanceSlot() = std::move(log);
}

Bastra::String Log::levelName(std::int32_t level) {
    switch (level) {
    case Information:
        return "INF";
    case Warning:
        return "WRN";
    default:
        return "ERR";
    }
}

} // namespace Common
