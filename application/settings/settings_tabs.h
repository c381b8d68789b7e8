#pragma once

class QWidget;

namespace Ostrel {

class SettingsControls;
struct WindowActions;

// The tabs of the settings, each in a file of its own.

QWidget* makeGeneralSettings(SettingsControls& controls);
QWidget* makeRecordSettings(SettingsControls& controls);
QWidget* makeReviewSettings(SettingsControls& controls);
QWidget* makeVideoDisplaySettings(SettingsControls& controls);
QWidget* makeWindowsSettings(SettingsControls& controls, const WindowActions& actions);
QWidget* makeTimeDisplaySettings(SettingsControls& controls);

} // namespace Ostrel
