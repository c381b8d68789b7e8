#pragma once

#include <QWidget>

namespace Ostrel {

class VideoWindow;

/// Stands where the hidden bottom pane was; a click brings it back.
class BottomPaneBanner : public QWidget {
    Q_OBJECT

public:
    explicit BottomPaneBanner(VideoWindow* window);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    VideoWindow* const m_window;
};

} // namespace Ostrel
