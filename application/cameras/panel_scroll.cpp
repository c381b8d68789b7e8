/*
 * Keeps the area's fixed height in step with its content. `fitHeight` runs at construction, after
 * each resize, and when the content's layout changes, which `eventFilter` notices.
 */
#include "application/cameras/panel_scroll.h"

#include <QKeyEvent>
#include <QLayout>
#include <QScrollBar>

#include <algorithm>

namespace Ostrel {

PanelScroll::PanelScroll(QWidget* content) {
    setFrameShape(NoFrame);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setWidgetResizable(true);
    setWidget(content);
    fitHeight();
}

bool PanelScroll::eventFilter(QObject* object, QEvent* event) {
    const bool isHandled = QScrollArea::eventFilter(object, event);
    // `QScrollArea` installs itself as event filter of the widget passed to `setWidget`, so these
    // events arrive here.
    if (object == widget() && event->type() == QEvent::LayoutRequest)
        fitHeight();
    return isHandled;
}

void PanelScroll::keyPressEvent(QKeyEvent* event) {
    event->ignore();
}

void PanelScroll::resizeEvent(QResizeEvent* event) {
    QScrollArea::resizeEvent(event);
    fitHeight();
}

void PanelScroll::fitHeight() {
    const int needed = widget()->minimumSizeHint().width();
    const int heightForWidth = widget()->heightForWidth(std::max(width(), needed));
    // `heightForWidth` is negative if the content's height doesn't depend on its width.
    const int height = heightForWidth < 0 ? widget()->sizeHint().height() : heightForWidth;
    // If content needs 300 pixels but the area has 200, the height is calculated for 300, and the
    // horizontal scroll bar gets additional space so that it doesn't take any from the content.
    setFixedHeight(std::max(height, widget()->minimumSizeHint().height()) +
                   (needed > width() ? horizontalScrollBar()->sizeHint().height() : 0));
}

} // namespace Ostrel
