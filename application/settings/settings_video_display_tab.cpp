/*
 * Creates the tab with the options for camera windows and zooming. The checkboxes are bound to
 * their settings by member pointer. The zoom box is wired by hand, because it shows a percentage
 * while ZoomAdjust holds a factor: sigLoad converts the factor to a percentage, and an edit
 * converts it back.
 */
#include "application/settings/settings_controls.h"
#include "application/settings/settings_tabs.h"

#include <QFormLayout>

namespace Ostrel {

QWidget* makeVideoDisplaySettings(SettingsControls& controls) {
    using Settings = Application::Settings;
    auto* tab = new QWidget;
    auto* form = new QFormLayout(tab);
    form->setFormAlignment(Qt::AlignTop);
    form->setFieldGrowthPolicy(QFormLayout::ExpandingFieldsGrow);
    form->addRow(controls.addCheck("Show camera window on camera creation",
                                   "Enable this feature to always cause the camera to start streaming and "
                                   "the video to be shown immediately following camera creation.",
                                   &Settings::ShowCameraWindowOnCreation));
    form->addRow(controls.addCheck(
        "Retain shown camera windows on startup",
        "Enable this feature to remember the camera windows that were shown the next time the application is "
        "started. Disabling this feature will cause all camera windows to be closed on startup.",
        &Settings::RetainCameraWindowsOnStartup));

    form->addRow(controls.addCheck("Always fit video in window",
                                   "Ostrel can be configured to always fit video frames in the camera "
                                   "window viewer. If this feature is enabled, zooming is disabled",
                                   &Settings::AutoFit));

    auto* zoom =
        controls.addNumber(1, 100, "%", "Percent change in zoom level for each zoom in/out operation");
    QObject::connect(&controls, &SettingsControls::sigLoad, zoom, [=](const Settings& settings) {
        // Adding 0.5 rounds to the nearest percent, since the cast only cuts off the fraction. A
        // factor of 1.15 gives slightly less than 15 in floating point, which would otherwise show
        // as 14.
        zoom->setValue(int((settings.ZoomAdjust - 1) * 100 + 0.5));
    });
    QObject::connect(zoom, qOverload<int>(&QSpinBox::valueChanged), &controls, [&controls](int percent) {
        // The reverse of the conversion above: 15 percent is stored as 1.15. The decimal point in
        // `100.` matters, as integer division would turn 1 to 99 percent into 0.
        controls.change([&](Settings& settings) { settings.ZoomAdjust = percent / 100. + 1; });
    });
    form->addRow("Zoom Adjust Factor", zoom);
    return tab;
}

} // namespace Ostrel
