#pragma once

#include <future>
#include <memory>
#include <thread>
#include <type_traits>
#include <utility>

namespace Common {

/// Runs `work` on a separate thread. The caller doesn't have to wait for it, because an unreachable network
/// drive may block it forever. `work` is destroyed before its result becomes available.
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
