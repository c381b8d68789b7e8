#pragma once

#include "application/engine/configuration_file.h"
#include "application/engine/settings.h"

#include <atomic>
#include <mutex>
#include <optional>

namespace Ostrel {

/// The application object's insides, for its own sources only. Without a lock beside it a
/// field belongs to the main thread.
struct Application::Impl {
    /// First, for the others store something until they are gone.
    struct StoreAtTheEnd {
        ~StoreAtTheEnd() { ConfigurationFile::waitUntilStored(); }
    } storeAtTheEnd;

    std::atomic<bool> isInitialized = false;
    boost::shared_ptr<Common::Log> log;

    std::mutex statusMutex;
    // Guarded by `statusMutex`.
    Status status = Status::Information;
    QString statusText;

    /// The settings, read from the file at the first call; with `settingsMutex` held.
    Settings& loadedSettings();
    /// Replaces and saves them; false when nothing is different.
    bool replaceSettings(const Settings& settings);

    std::mutex settingsMutex;
    // Guarded by `settingsMutex`.
    Settings loadedRecord;
    bool settingsLoaded = false;

    boost::shared_ptr<ExportFilterManager> exportFilterManager;
    /// Listed once.
    std::optional<QList<QPair<QString, QString>>> fileFilters;

    /// Last, for they use all the others until they are gone.
    Managers managers;
};

} // namespace Ostrel
