#pragma once

#include <future>
#include <thread>
#include <type_traits>
#include <utility>

namespace Common {

/// The answer of a thread that nobody has to wait for: a network drive that is gone may never give one.
template <typename Question>
auto askInBackground(Question question) {
    std::packaged_task<std::invoke_result_t<Question>()> task(std::move(question));
    auto answer = task.get_future();
    std::thread(std::move(task)).detach();
    return answer;
}

} // namespace Common
