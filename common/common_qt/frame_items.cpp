/*
 * Keeps a frame as an image, tells the scene when it changes and draws it in a way that suits the
 * paint engine.
 */
#include "common/common_qt/frame_items.h"

#include "common/common_qt/frame_to_image.h"

#include <boost/make_shared.hpp>

#include <QFont>
#include <QPaintEngine>
#include <QPainter>
#include <QWidget>

namespace CommonQt {

void CustomFrameItem::setFrame(Common::FrameHandle frame, int firstRow) {
    // May throw, so it comes before any change to the item.
    boost::shared_ptr<QImage> image = frameToImage(frame);
    // Makes a deep copy without the first rows: if `firstRow` is 2, 480 rows become 478.
    if (image && firstRow > 0)
        image =
            boost::make_shared<QImage>(image->copy(0, firstRow, image->width(), image->height() - firstRow));
    // Has to precede the change of m_image, because the scene still needs the old bounding
    // rectangle.
    prepareGeometryChange();
    m_image = image;
    update();
}

QRectF CustomFrameItem::boundingRect() const {
    return m_image ? m_image->rect() : QRect();
}

void CustomFrameItem::paint(QPainter* painter, const QStyleOptionGraphicsItem*, QWidget* widget) {
    if (!m_image)
        return;
    if (widget && painter->paintEngine()->type() == QPaintEngine::Raster)
        m_painter.draw(*painter, *m_image, widget->rect());
    else
        painter->drawImage(0, 0, *m_image);
}

CustomErrorItem::CustomErrorItem() {
    setFont(QFont("Times New Roman", 12));
    setDefaultTextColor(Qt::white);
    hide();
}

} // namespace CommonQt
