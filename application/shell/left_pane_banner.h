#pragma once

#include <QWidget>

namespace Ostrel {

class VideoWindow;

/// Stands where the hidden left pane was; a click brings it back.
class LeftPaneBanner : public QWidget {
    Q_OBJECT

public:
    explicit LeftPaneBanner(VideoWindow* window);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    VideoWindow* const m_window;
};

} // namespace Ostrel
