/*
 * Passes settings between the application and the controls. `load` sends the current settings to
 * the controls, and `change` applies one edit to a fresh copy. Both complete the review
 * directories, save, and then emit `sigShown`.
 */
#include "application/settings/settings_controls.h"

#include <QScopedValueRollback>

namespace Ostrel {

namespace {

/// Adds every folder that can contain recordings to the review directories.
void completeReviewDirectories(Application::Settings& settings) {
    // Folders that are already listed keep their enabled state.
    for (const FileSink::Settings& format : qAsConst(settings.Record.FileSinkSettings))
        if (!format.destination.isEmpty() && !settings.Review.RecordDirs.contains(format.destination))
            settings.Review.RecordDirs[format.destination] = true;
    if (settings.Export.Folder.isEmpty())
        settings.Export.Folder = Application::directory(Application::Export);
}

} // namespace

void SettingsControls::load() {
    Settings settings = theApplication->settings();
    completeReviewDirectories(settings);
    theApplication->setSettings(settings);
    {
        // Setting the controls' values emits their change signals, which would save settings while
        // other controls still show old values. The flag makes `change` ignore them.
        const QScopedValueRollback loading(m_isLoading, true);
        emit sigLoad(settings);
    }
    emit sigShown(settings);
}

void SettingsControls::change(const std::function<void(Settings&)>& change) {
    if (m_isLoading)
        return;
    // Start from the current settings, so that changes made elsewhere aren't overwritten.
    Settings settings = theApplication->settings();
    change(settings);
    completeReviewDirectories(settings);
    theApplication->setSettings(settings);
    emit sigShown(settings);
}

QSpinBox* SettingsControls::addNumber(int minimum, int maximum, const QString& suffix,
                                      const QString& toolTip) {
    auto* box = prepare(new QSpinBox, toolTip);
    box->setRange(minimum, maximum);
    box->setSuffix(suffix);
    // Only apply complete numbers: while the user types 50, ignore 5.
    box->setKeyboardTracking(false);
    box->setAlignment(Qt::AlignCenter);
    return box;
}

} // namespace Ostrel
