#pragma once

#include <QWidget>

namespace Ostrel {

class SettingsWidget;
class VideoWindow;

/// The right pane's page with the application's settings.
class SettingsViewer : public QWidget {
    Q_OBJECT

public:
    explicit SettingsViewer(VideoWindow* window);

    void showReviewSettings();

private:
    SettingsWidget* m_settings;
};

} // namespace Ostrel
