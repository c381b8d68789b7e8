#pragma once

class QWidget;

namespace Ostrel {

class SettingsControls;
class VideoWindow;

// The tabs of the settings, each in a file of its own.

QWidget* makeGeneralSettings(SettingsControls& controls);
QWidget* makeRecordSettings(SettingsControls& controls);
QWidget* makeReviewSettings(SettingsControls& controls);
QWidget* makeVideoDisplaySettings(SettingsControls& controls, VideoWindow& window);
QWidget* makeWindowsSettings(SettingsControls& controls);
QWidget* makeTimeDisplaySettings(SettingsControls& controls);

} // namespace Ostrel
