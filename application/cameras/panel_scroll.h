#pragma once

#include <QScrollArea>

namespace Ostrel {

/// As high as its content, and as wide as the list of cameras is: a wider content scrolls sideways, so that
/// the buttons above it stay under the mouse.
class PanelScroll : public QScrollArea {
    Q_OBJECT

public:
    explicit PanelScroll(QWidget* content);

    bool eventFilter(QObject* object, QEvent* event) override;

protected:
    /// The list around it scrolls.
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void fitHeight();
};

} // namespace Ostrel
