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

/// The other end of the module "fake_export_filter": what its filters were called with, and how
/// they are to answer. They have a setting of each type.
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
        /// A function that is replaced meanwhile lives until it returns.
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

    // May change while the filter is used.
    /// Results of operations by their names, in place of the usual ones; 0 refuses.
    Results results;
    /// Called on the thread of each call, with its text: may raise or take its time.
    OnCall onCall;
    /// Empty ones; else there are none.
    std::atomic<bool> makesFiles = false;

    // Guarded by the mutex.
    std::mutex mutex;
    /// "openInstance(a.fake, 1, Monochrome 8-bit 4x2, 0)"; questions about the format are left out.
    std::vector<std::string> calls;
    /// What was written to each instance; reading finds it there again.
    std::map<int, std::vector<Common::FrameHandle>> frames;
    /// What the last filter was opened with, and what `saveSettings` gives.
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

/// One for the test program and the module.
__attribute__((visibility("default"))) inline FakeExportFilter fakeExportFilter;
