/*
 * Hands out copies of the settings and puts changes into effect. Setters take a copy, alter it and
 * pass it to `setSettings`, which stores, saves and signals it only if it differs from the current
 * record. The getters lock `settingsMutex` themselves, so they must not be called while it is
 * held.
 */
#include "application/engine/application_impl.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/library/recordings_manager.h"

namespace Ostrel {

Application::Settings Application::settings() const {
    const std::lock_guard lock(m_impl->settingsMutex);
    // The copy is made before the lock is released, so the caller never sees a half-replaced
    // record.
    return m_impl->loadedSettings();
}

Application::RecordSettings Application::recordSettings() const {
    const std::lock_guard lock(m_impl->settingsMutex);
    return m_impl->loadedSettings().Record;
}

Application::ReviewSettings Application::reviewSettings() const {
    const std::lock_guard lock(m_impl->settingsMutex);
    return m_impl->loadedSettings().Review;
}

Application::ExportSettings Application::exportSettings() const {
    const std::lock_guard lock(m_impl->settingsMutex);
    return m_impl->loadedSettings().Export;
}

Application::Settings& Application::Impl::loadedSettings() {
    if (!settingsLoaded)
        loadedRecord.load();
    // Set after loading: if `load` throws, the next call tries again.
    settingsLoaded = true;
    return loadedRecord;
}

bool Application::Impl::replaceSettings(const Settings& settings) {
    {
        const std::lock_guard lock(settingsMutex);
        if (settings == loadedSettings())
            return false;
        loadedRecord = settings;
    }
    // Saved from the caller's copy after unlocking, so that readers needn't wait for it.
    settings.save();
    return true;
}

void Application::setSettings(const Settings& settings) {
    if (m_impl->replaceSettings(settings))
        emit sigSettingsChanged();
}

void Application::setRecordSettings(const RecordSettings& record) {
    Settings changed = settings();
    changed.Record = record;
    setSettings(changed);
}

void Application::setDefaultRecordFormat() {
    RecordSettings record = recordSettings();
    FileSink::Settings format;
    format.format = ExportFilterManager::nativeFormatName();
    format.destination = userProductFolder() + "/Recordings";
    // Replaces the whole list, so other destinations are dropped.
    record.FileSinkSettings = {format};
    setRecordSettings(record);
}

void Application::restoreDefaultSettings() {
    Settings defaults;
    // The perspective is kept, because changing it takes the steps in `setPerspective`.
    defaults.perspective = perspective();
    setSettings(defaults);
    setDefaultRecordFormat();
}

Application::Perspective Application::perspective() const {
    const std::lock_guard lock(m_impl->settingsMutex);
    return m_impl->loadedSettings().perspective;
}

void Application::setPerspective(Perspective perspective, bool autoChanged) {
    Settings changed = settings();
    if (perspective == changed.perspective)
        return;
    if (perspective == RecordPerspective && !recordingsManager()->closeMemoryRecording())
        return;
    // Read again, because settings may have changed while the memory recording was being closed.
    // Storing the first copy would undo that.
    changed = settings();
    changed.perspective = perspective;
    setSettings(changed);
    emit sigPerspectiveChanged(autoChanged);
}

} // namespace Ostrel
