#pragma once

#include <QStackedWidget>

#include <memory>

namespace Ostrel {

/// The right pane's page that lists the recordings. The user can open, rename, search and delete them.
class RecordingsWidget : public QStackedWidget {
    Q_OBJECT

public:
    RecordingsWidget();
    ~RecordingsWidget() override;

    /// Fills the table again. Returns the number of recordings in it.
    int refresh();

signals:
    /// Emitted before a recording that the user has chosen is opened. The right pane then switches to the
    /// pictures.
    void sigAboutToOpenRecording();

protected:
    void showEvent(QShowEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
