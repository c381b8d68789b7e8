#pragma once

#include <QWidget>

namespace Ostrel {

class ValidationErrorLabel;
class VideoWindow;

/// The left pane's page with the settings of its video window.
class WindowSettingsPage : public QWidget {
    Q_OBJECT

public:
    explicit WindowSettingsPage(VideoWindow* window);

private:
    void onTextEdited_Name(const QString& name);

    VideoWindow* const m_window;
    ValidationErrorLabel* const m_message;
};

} // namespace Ostrel
