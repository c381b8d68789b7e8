#pragma once

#include <QWidget>

#include <memory>

namespace Ostrel {

struct WindowActions;

/// All settings of the application, on tabs. Each tab scrolls only if necessary. Changes take effect
/// immediately.
class SettingsWidget : public QWidget {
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
