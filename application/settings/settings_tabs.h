#pragma once

class QWidget;

namespace Ostrel {

class SettingsControls;
struct WindowActions;

// These functions create the tabs of the settings. Each is in its own file.

QWidget* makeGeneralSettings(SettingsControls& controls);
QWidget* makeRecordSettings(SettingsControls& controls);
QWidget* makeReviewSettings(SettingsControls& controls);
QWidget* makeVideoDisplaySettings(SettingsControls& controls);
QWidget* makeWindowsSettings(SettingsControls& controls, const WindowActions& actions);
QWidget* makeTimeDisplaySettings(SettingsControls& controls);

} // namespace Ostrel
