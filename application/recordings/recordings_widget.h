#pragma once

#include <QStackedWidget>

#include <memory>

namespace Ostrel {

class VideoWindow;

/// The right pane's page that lists the recordings: to open, rename, find and delete them.
class RecordingsWidget : public QStackedWidget {
    Q_OBJECT

public:
    explicit RecordingsWidget(VideoWindow* window);
    ~RecordingsWidget() override;

    /// Fills the table anew. Returns how many it lists.
    int refresh();

signals:
    void sigSelectedRecordingListChanged();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
