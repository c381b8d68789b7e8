#pragma once

#include "common/system/ask_in_background.h"
#include "common/system/raise.h"

#include <chrono>
#include <future>

namespace Common::ConversionFilter {

/// What a filter reads from files, once. Their drive may be asleep or gone for good: the first picture waits
/// for it for two seconds, those behind it not at all.
template <typename Content>
class FileContent {
public:
    /// `read` keeps all that it uses, as nobody waits for its end. Raises what that raised, or that the
    /// drive doesn't answer.
    template <typename Read>
    const Content& get(Read read) {
        using Clock = std::chrono::steady_clock;
        if (!m_answer.valid()) {
            m_answer = askInBackground(std::move(read)).share();
            m_patience = Clock::now() + std::chrono::seconds(2);
        }
        if (m_answer.wait_until(m_patience) != std::future_status::ready)
            raiseUnlogged(
                "The drive of its files doesn't answer. Until it does, pictures go without this step.");
        return m_answer.get();
    }

private:
    std::shared_future<Content> m_answer;
    std::chrono::steady_clock::time_point m_patience;
};

} // namespace Common::ConversionFilter
