#pragma once

#include "common/system/raise.h"
#include "common/system/run_in_background.h"

#include <QCoreApplication>
#include <QThread>

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>

namespace Common::ConversionFilter {

/// The content of a filter's files, which are read only once. Their drive may be in standby or unreachable.
/// So the main thread waits for at most two seconds, and not at all after a failure. All other threads wait
/// as long as a disk needs to leave standby.
template <typename Names, typename Content>
class FileContent {
public:
    using Read = Content (*)(const Names&);

    /// Returns the content. Propagates exceptions from `read`, and throws if the drive doesn't respond in
    /// time. Later calls try again.
    const Content& get(const Names& files, Read read) {
        const bool isDue = m_hasFailed && Clock::now() > m_pendingRead.since + std::chrono::seconds(1);
        if (!m_pendingRead.content.valid() || isDue)
            startReading(files, read);
        if (m_pendingRead.content.wait_until(m_deadline) != std::future_status::ready)
            raiseUnlogged("The drive of its files doesn't answer.");
        try {
            return m_pendingRead.content.get();
        } catch (...) {
            m_hasFailed = true;
            throw;
        }
    }

private:
    using Clock = std::chrono::steady_clock;
    struct PendingRead {
        std::shared_future<Content> content;
        Clock::time_point since;
    };

    void startReading(const Names& files, Read read) {
        using namespace std::chrono_literals;
        // The files that filters of this module are reading. Never destroyed, because a thread may still use
        // them while the program exits.
        static auto& mutex = *new std::mutex;
        static auto& open = *new std::map<Names, PendingRead>;
        const std::lock_guard lock(mutex);
        std::erase_if(open, [](const auto& entry) {
            return entry.second.content.wait_for(0s) == std::future_status::ready;
        });
        // If a drive is unresponsive, wait for a shorter time, because many cameras may have files on it.
        const bool isAnyDriveUnresponsive = std::ranges::any_of(
            open, [](const auto& entry) { return Clock::now() > entry.second.since + 2s; });
        // If another filter is already reading these files, wait for the same thread.
        if (!open.contains(files))
            open[files] = {runInBackground([=] { return read(files); }).share(), Clock::now()};
        m_pendingRead = open[files];
        const auto timeout = m_hasFailed ? 0ms : isAnyDriveUnresponsive ? 200ms : 2000ms;
        m_deadline = isMainThread() ? m_pendingRead.since + timeout : Clock::now() + 12s;
        m_hasFailed = false;
    }

    static bool isMainThread() {
        const QCoreApplication* const application = QCoreApplication::instance();
        return application && QThread::currentThread() == application->thread();
    }

    PendingRead m_pendingRead;
    Clock::time_point m_deadline;
    bool m_hasFailed = false;
};

} // namespace Common::ConversionFilter
