#pragma once

#include "common/data/frame.h"

#include <QByteArray>

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

/// The other end of the module "fake_export_filter": what its filters were called with, and how
/// they are to answer. They have a setting of each type.
struct FakeExportFilter {
    // Set before the filter is used.
    /// Results of operations by their names, in place of the usual ones; 0 refuses.
    std::map<std::string, int> results;
    /// Called on the thread of each call, with its text: may raise or take its time.
    std::function<void(const std::string& call)> onCall;
    /// Empty ones; else there are none.
    bool makesFiles = false;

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
