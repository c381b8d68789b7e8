#pragma once

#include "common/common_qt/frame_to_image.h"

#include <QGraphicsItem>

namespace CommonQt {

/// A frame's picture in a scene, one unit a pixel.
class CustomFrameItem : public QGraphicsItem {
public:
    /// Raises when `frameToImage` can't show the frame.
    explicit CustomFrameItem(Common::FrameHandle frame);

    QRectF boundingRect() const override;
    void paint(QPainter* painter, const QStyleOptionGraphicsItem* option, QWidget* widget) override;

private:
    const boost::shared_ptr<QImage> m_image;
};

/// Says in its place why there is no picture.
class CustomErrorItem : public QGraphicsTextItem {
public:
    explicit CustomErrorItem(const QString& text);
};

} // namespace CommonQt
