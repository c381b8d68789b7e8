#pragma once

#include <QScrollArea>

namespace Ostrel {

/// A scroll area as high as its content and as wide as the list of cameras. Wider content scrolls
/// horizontally, so that the buttons above it stay under the mouse.
class PanelScroll : public QScrollArea {
    Q_OBJECT

public:
    explicit PanelScroll(QWidget* content);

    bool eventFilter(QObject* object, QEvent* event) override;

protected:
    /// Leaves all keys to the list that contains this area, because the list does the vertical scrolling.
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void fitHeight();
};

} // namespace Ostrel
