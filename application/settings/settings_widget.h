#pragma once

#include <QScrollArea>

#include <memory>

namespace Ostrel {

struct WindowActions;

/// All settings of the application, on tabs. Each change holds at once.
class SettingsWidget : public QScrollArea {
    Q_OBJECT

public:
    explicit SettingsWidget(const WindowActions& actions);
    ~SettingsWidget() override;

    void showReviewSettings();

protected:
    void showEvent(QShowEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
