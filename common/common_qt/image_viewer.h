#pragma once

#include "common/common_qt/picture_viewer.h"

namespace CommonQt {

/// Shows the frame as a picture that the user can move.
class VideoViewer::Impl::ImageViewer : public PictureViewer {
public:
    explicit ImageViewer(Impl& impl);

    void updateRenderHints();
    /// Returns the frame's pixel in the upper left corner of the view.
    QPoint firstPixel() const;
    void scrollToPixel(const QPoint& pixel);

protected:
    void showFrame() override;
    void releaseFrame() override;
    void scalePictures() override;
    void drawBackground(QPainter* painter, const QRectF& area) override;
    void mousePressEvent(QMouseEvent* event) override;
    void emitPointAt(const QPointF& mouse) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void zoomInto(const QRectF& selection);

    CustomFrameItem* const m_picture; // owned by the scene
    /// Where the selected area starts, in scene coordinates. Only set while the user selects the area to zoom
    /// into.
    boost::optional<QPointF> m_selectionStart;
};

} // namespace CommonQt
