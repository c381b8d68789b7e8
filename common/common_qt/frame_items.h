#pragma once

#include "common/common_qt/scaled_painter.h"
#include "common/data/frame.h"

#include <boost/shared_ptr.hpp>

#include <QGraphicsItem>

namespace CommonQt {

/// A frame's picture in a graphics scene. One unit of the scene is one pixel.
class CustomFrameItem : public QGraphicsItem {
public:
    /// All pictures in a view can share `painter`.
    explicit CustomFrameItem(ScaledPainter& painter) : m_painter(painter) {}

    /// Shows `frame`, starting at the row `firstRow`, or removes the picture if `frame` is null. If
    /// `frameToImage` doesn't support the frame, throws and keeps the previous picture.
    void setFrame(Common::FrameHandle frame, int firstRow = 0);
    bool hasFrame() const { return m_image != nullptr; }

    QRectF boundingRect() const override;
    void paint(QPainter* painter, const QStyleOptionGraphicsItem* option, QWidget* widget) override;

private:
    boost::shared_ptr<QImage> m_image;
    ScaledPainter& m_painter;
};

/// A text that is shown instead of a picture and explains why there is none. Hidden at first.
class CustomErrorItem : public QGraphicsTextItem {
public:
    CustomErrorItem();
};

} // namespace CommonQt
