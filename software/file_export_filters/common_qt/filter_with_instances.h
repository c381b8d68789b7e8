#pragma once

#include "interfaces/export_filter.h"

#include <memory>
#include <mutex>
#include <vector>

/// An export filter (`Base`) that keeps an `Instance` for each camera of an operation. This contains the open
/// file and everything else that belongs to one output. Only the thread that writes a camera's frames uses
/// its instance. The list of instances is thread-safe.
template <typename Base, typename Instance>
class FilterWithInstances : public Base {
public:
    using Base::Base;

    bool createInstances(const QString&, const std::vector<Common::DataTypeHandle>& dataTypes,
                         const std::vector<Common::Conversion::Sequence>&, const std::vector<QString>&,
                         const std::vector<Lumetra::ExportFilter::FrameSpan>&) override {
        std::lock_guard lock(m_mutex);
        for (std::size_t i = 0; i < dataTypes.size(); ++i)
            m_instances.push_back(std::make_shared<Instance>());
        return true;
    }
    bool clearInstances() override {
        std::lock_guard lock(m_mutex);
        m_instances.clear();
        return true;
    }

protected:
    /// Returns null if there is no instance with this number.
    std::shared_ptr<Instance> findInstance(std::size_t number) const {
        std::lock_guard lock(m_mutex);
        return number < m_instances.size() ? m_instances[number] : nullptr;
    }

private:
    mutable std::mutex m_mutex;
    std::vector<std::shared_ptr<Instance>> m_instances;
};
