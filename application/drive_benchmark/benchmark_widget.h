#pragma once

#include <QWidget>

#include <memory>

namespace Ostrel {

/// The right pane's page that measures whether a drive is fast enough for the cameras. The benchmark stops
/// when another page is shown, and when a recording, review or export starts.
class BenchmarkWidget : public QWidget {
    Q_OBJECT

public:
    BenchmarkWidget();
    ~BenchmarkWidget() override;

    // Save and load the file that the user has chosen. Errors are shown to the user.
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
