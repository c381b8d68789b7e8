#pragma once

#include <memory>
#include <mutex>
#include <vector>

/// The outputs of an operation, one a camera, under their numbers. May be used from any
/// thread; an output itself belongs to the thread that writes its camera's frames.
template <typename Instance>
class FilterInstances {
public:
    void append(std::size_t count) {
        std::lock_guard lock(m_mutex);
        for (; count; --count)
            m_instances.push_back(std::make_shared<Instance>());
    }
    void clear() {
        std::lock_guard lock(m_mutex);
        m_instances.clear();
    }
    /// Null for a number that has none.
    std::shared_ptr<Instance> find(std::size_t number) const {
        std::lock_guard lock(m_mutex);
        return number < m_instances.size() ? m_instances[number] : nullptr;
    }

private:
    mutable std::mutex m_mutex;
    std::vector<std::shared_ptr<Instance>> m_instances;
};
