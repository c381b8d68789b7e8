#pragma once

#include "common/common_qt/scaled_painter.h"
#include "common/data/frame.h"

#include <boost/shared_ptr.hpp>

#include <QGraphicsItem>

namespace CommonQt {

/// A frame's picture in a scene, one unit a pixel.
class CustomFrameItem : public QGraphicsItem {
public:
    /// All pictures of a view may share the painter.
    explicit CustomFrameItem(ScaledPainter& painter) : m_painter(painter) {}

    /// From this row on. None takes the picture away. Raises, and keeps the last one, for a frame
    /// that `frameToImage` can't show.
    void setFrame(Common::FrameHandle frame, int firstRow = 0);
    bool hasFrame() const { return m_image != nullptr; }

    QRectF boundingRect() const override;
    void paint(QPainter* painter, const QStyleOptionGraphicsItem* option, QWidget* widget) override;

private:
    boost::shared_ptr<QImage> m_image;
    ScaledPainter& m_painter;
};

/// Says in its place why there is no picture. Hidden at first.
class CustomErrorItem : public QGraphicsTextItem {
public:
    CustomErrorItem();
};

} // namespace CommonQt
