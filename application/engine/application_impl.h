#pragma once

#include "application/engine/configuration_file.h"
#include "application/engine/settings.h"

#include <atomic>
#include <mutex>
#include <optional>

namespace Ostrel {

/// Private members of the application object, for its own source files only. Fields that are neither atomic
/// nor protected by a mutex are used on the main thread only.
struct Application::Impl {
    /// Declared first and so destroyed last, because the other members store settings until they are
    /// destroyed.
    struct StoreAtTheEnd {
        ~StoreAtTheEnd() { ConfigurationFile::waitUntilStored(); }
    } storeAtTheEnd;

    std::atomic<bool> isInitialized = false;
    boost::shared_ptr<Common::Log> log;

    std::mutex statusMutex;
    // Protected by `statusMutex`
    Status status = Status::Information;
    QString statusText;

    /// Returns the settings. The first call reads them from the file. Called with `settingsMutex` locked.
    Settings& loadedSettings();
    /// Replaces and saves the settings. Returns false if nothing has changed.
    bool replaceSettings(const Settings& settings);

    std::mutex settingsMutex;
    // Protected by `settingsMutex`
    Settings loadedRecord;
    bool settingsLoaded = false;

    boost::shared_ptr<ExportFilterManager> exportFilterManager;
    /// The available file formats; empty until they are first needed.
    std::optional<QList<QPair<QString, QString>>> fileFilters;

    /// Declared last and so destroyed first, because the managers use all other members until they are
    /// destroyed.
    Managers managers;
};

} // namespace Ostrel
