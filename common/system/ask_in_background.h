#pragma once

#include <future>
#include <memory>
#include <thread>
#include <type_traits>
#include <utility>

namespace Common {

/// The answer of a thread that nobody has to wait for: a network drive that is gone may never give one. What
/// the question holds is released before the answer is there.
template <typename Question>
auto askInBackground(Question question) {
    using Answer = std::invoke_result_t<Question>;
    std::packaged_task<Answer()> task([held = std::make_unique<Question>(std::move(question))]() mutable {
        const auto asked = std::move(held);
        return (*asked)();
    });
    auto answer = task.get_future();
    std::thread(std::move(task)).detach();
    return answer;
}

} // namespace Common
