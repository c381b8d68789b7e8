#include "common/common_qt/frame_items.h"

#include "common/system/raise.h"

#include <QFont>
#include <QPainter>

namespace CommonQt {

CustomFrameItem::CustomFrameItem(Common::FrameHandle frame) : m_image(frameToImage(frame)) {
    if (!m_image)
        Common::raiseUnlogged("No Video Available");
}

QRectF CustomFrameItem::boundingRect() const {
    return m_image->rect();
}

void CustomFrameItem::paint(QPainter* painter, const QStyleOptionGraphicsItem*, QWidget*) {
    painter->drawImage(0, 0, *m_image);
}

CustomErrorItem::CustomErrorItem(const QString& text) : QGraphicsTextItem(text) {
    setFont(QFont("Times New Roman", 12));
    setDefaultTextColor(Qt::white);
}

} // namespace CommonQt
