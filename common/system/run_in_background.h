#pragma once

#include <future>
#include <memory>
#include <thread>
#include <type_traits>
#include <utility>

namespace Common {

/// Runs `work` on a thread that nobody has to wait for: a network drive that is gone may block it forever.
/// What `work` holds is released before the result is there.
template <typename Work>
auto runInBackground(Work work) {
    using Result = std::invoke_result_t<Work>;
    std::packaged_task<Result()> task([held = std::make_unique<Work>(std::move(work))]() mutable {
        const auto releasedBeforeResult = std::move(held);
        return (*releasedBeforeResult)();
    });
    auto result = task.get_future();
    std::thread(std::move(task)).detach();
    return result;
}

} // namespace Common
