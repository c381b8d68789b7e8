#pragma once

#include "common/system/ask_in_background.h"
#include "common/system/raise.h"

#include <QCoreApplication>
#include <QThread>

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>

namespace Common::ConversionFilter {

/// What a filter reads from files, once. Their drive may be asleep, or gone for good: the main thread waits
/// two seconds for it, but not at all behind a failure; any other waits as long as a sleeping disk takes.
template <typename Names, typename Content>
class FileContent {
public:
    using Read = Content (*)(const Names&);

    /// Raises what `read` raises, or that the drive doesn't answer. Later frames ask again.
    const Content& get(const Names& files, Read read) {
        const bool isDue = m_hasFailed && Clock::now() > m_question.since + std::chrono::seconds(1);
        if (!m_question.answer.valid() || isDue)
            ask(files, read);
        if (m_question.answer.wait_until(m_limit) != std::future_status::ready)
            raiseUnlogged("The drive of its files doesn't answer.");
        try {
            return m_question.answer.get();
        } catch (...) {
            m_hasFailed = true;
            throw;
        }
    }

private:
    using Clock = std::chrono::steady_clock;
    struct Question {
        std::shared_future<Content> answer;
        Clock::time_point since;
    };

    void ask(const Names& files, Read read) {
        using namespace std::chrono_literals;
        // Those of the module's filters. Never destroyed: at the program's end somebody may still ask.
        static auto& mutex = *new std::mutex;
        static auto& open = *new std::map<Names, Question>;
        const std::lock_guard lock(mutex);
        std::erase_if(open, [](const auto& entry) {
            return entry.second.answer.wait_for(0s) == std::future_status::ready;
        });
        // Many cameras may have files on one drive.
        const bool isOneSilent = std::ranges::any_of(
            open, [](const auto& entry) { return Clock::now() > entry.second.since + 2s; });
        // One thread is enough to wait there.
        if (!open.contains(files))
            open[files] = {askInBackground([=] { return read(files); }).share(), Clock::now()};
        m_question = open[files];
        const auto patience = m_hasFailed ? 0ms : isOneSilent ? 200ms : 2000ms;
        m_limit = isMainThread() ? m_question.since + patience : Clock::now() + 12s;
        m_hasFailed = false;
    }

    static bool isMainThread() {
        const QCoreApplication* const application = QCoreApplication::instance();
        return application && QThread::currentThread() == application->thread();
    }

    Question m_question;
    Clock::time_point m_limit;
    bool m_hasFailed = false;
};

} // namespace Common::ConversionFilter
