#pragma once

#include "common/data/frame.h"

#include <QByteArray>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// The connection between tests and the module "fake_export_filter": the calls to its filters, and the
/// results that these return. The filters have a setting of each type.
struct FakeExportFilter {
    class Results {
    public:
        auto operator[](const std::string& name) {
            struct Result {
                void operator=(int value) const {
                    const std::lock_guard lock(all.m_mutex);
                    all.m_values[name] = value;
                }
                Results& all;
                const std::string name;
            };
            return Result{*this, name};
        }
        void clear() {
            const std::lock_guard lock(m_mutex);
            m_values.clear();
        }
        int value(const std::string& name, int usual) const {
            const std::lock_guard lock(m_mutex);
            const auto found = m_values.find(name);
            return found == m_values.end() ? usual : found->second;
        }

    private:
        mutable std::mutex m_mutex;
        std::map<std::string, int> m_values;
    };

    class OnCall {
    public:
        using Function = std::function<void(const std::string& call)>;

        void operator=(Function function) {
            const auto next = std::make_shared<Function>(std::move(function));
            const std::lock_guard lock(m_mutex);
            m_function = next;
        }
        /// If another thread replaces the function during the call, the old one is kept until it returns.
        void operator()(const std::string& call) const {
            std::unique_lock lock(m_mutex);
            const std::shared_ptr<Function> function = m_function;
            lock.unlock();
            if (function && *function)
                (*function)(call);
        }

    private:
        mutable std::mutex m_mutex;
        std::shared_ptr<Function> m_function;
    };

    // These can change while the filter is being used.
    /// Results of operations by their names, instead of the usual ones. 0 is a failure.
    Results results;
    /// Called on the thread of each call, with its text. The function may throw or be slow.
    OnCall onCall;
    /// If this is true, the filter creates empty files. Otherwise, it creates none.
    std::atomic<bool> makesFiles = false;

    // Protected by `mutex`.
    std::mutex mutex;
    /// For example "openInstance(a.fake, 1, Monochrome 8-bit 4x2, 0)". Doesn't include calls that only return
    /// a property of the format.
    std::vector<std::string> calls;
    /// The frames written to each instance. They can also be read from there.
    std::map<int, std::vector<Common::FrameHandle>> frames;
    /// The settings with which the last filter was opened, and those that `saveSettings` returns.
    QByteArray openedWith, settings;

    std::vector<std::string> takeCalls() {
        std::lock_guard lock(mutex);
        return std::exchange(calls, {});
    }
    void reset() {
        std::lock_guard lock(mutex);
        results.clear();
        onCall = nullptr;
        makesFiles = false;
        calls.clear();
        frames.clear();
        openedWith.clear();
        settings.clear();
    }
};

/// Shared by the test program and the module.
__attribute__((visibility("default"))) inline FakeExportFilter fakeExportFilter;
