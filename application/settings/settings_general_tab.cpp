/*
 * Creates the tab with the startup, naming and drive usage options. Each checkbox is tied to its
 * setting by the member pointer given to addCheck. The drive usage box is wired by hand instead:
 * sigLoad copies the setting into it, and a user's choice goes back through controls.change. The
 * overview checkbox also follows the application's sigSettingsChanged.
 */
#include "application/settings/settings_controls.h"
#include "application/settings/settings_tabs.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QSignalBlocker>
#include <QVBoxLayout>

namespace Ostrel {

QWidget* makeGeneralSettings(SettingsControls& controls) {
    using Settings = Application::Settings;
    auto* tab = new QWidget;
    auto* layout = new QVBoxLayout(tab);
    layout->addWidget(controls.addCheck(
        "Show Camera Wizard at Startup",
        "Ostrel can show the new camera wizard at startup if no cameras exist", &Settings::UseCameraWizard));
    auto* overview = controls.addCheck("Show Overview at Startup", "After launching Ostrel, show Overview",
                                       &Settings::ShowOverviewWizard);
    layout->addWidget(overview);
    layout->addWidget(controls.addCheck("Use Named Events", "Events in a recording can be given names",
                                        &Settings::UseNamedEvents));
    layout->addWidget(controls.addCheck("Use Named Recordings",
                                        "User will be prompted to name file when recording is stopped",
                                        &Settings::UseNamedRecordings));

    auto* driveUsage = controls.prepare(new QComboBox, "Set the policy used to display drive usage");
    driveUsage->addItems({"Percent Space Used", "Percent Space Free"});
    QObject::connect(&controls, &SettingsControls::sigLoad, driveUsage, [=](const Settings& settings) {
        driveUsage->setCurrentIndex(settings.ShowDriveUsageAsPercentFull ? 0 : 1);
    });
    // QComboBox emits `activated` only when the user picks an entry, so setCurrentIndex in the
    // load handler doesn't write the setting back. Index 0 stores true and index 1 stores false,
    // which relies on the order of the items added above.
    QObject::connect(driveUsage, qOverload<int>(&QComboBox::activated), &controls, [&controls](int index) {
        controls.change([&](Settings& settings) { settings.ShowDriveUsageAsPercentFull = index == 0; });
    });
    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel("Show Drive Usage"));
    row->addWidget(driveUsage);
    row->addStretch();
    layout->addLayout(row);
    layout->addStretch();

    // This setting may have been changed in another control window.
    QObject::connect(theApplication.get(), &Application::sigSettingsChanged, overview, [overview] {
        // Without the blocker, a changed check state would emit `toggled` as if the user had
        // clicked, and this refresh could be taken for an edit.
        const QSignalBlocker quiet(overview);
        overview->setChecked(theApplication->settings().ShowOverviewWizard);
    });
    return tab;
}

} // namespace Ostrel
