#pragma once

#include <QWidget>

namespace Ostrel {

class SettingsWidget;
struct WindowActions;

/// The right pane's page with the application's settings.
class SettingsViewer : public QWidget {
    Q_OBJECT

public:
    explicit SettingsViewer(const WindowActions& actions);

    void showReviewSettings();

private:
    SettingsWidget* m_settings;
};

} // namespace Ostrel
