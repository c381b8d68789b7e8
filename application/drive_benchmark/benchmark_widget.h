#pragma once

#include <QWidget>

#include <memory>

namespace Ostrel {

/// The right pane's page that measures whether a drive keeps up with the cameras. It stops when
/// another page is shown, and when anything but live pictures begins.
class BenchmarkWidget : public QWidget {
    Q_OBJECT

public:
    BenchmarkWidget();
    ~BenchmarkWidget() override;

    // The file as the user has chosen it. What goes wrong is told.
    void saveResult(const QString& path);
    void loadResult(const QString& path);

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    struct Impl;
    const std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
