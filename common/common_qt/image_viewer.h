#pragma once

#include "common/common_qt/picture_viewer.h"

namespace CommonQt {

/// The frame as a picture that can be moved.
class VideoViewer::Impl::ImageViewer : public PictureViewer {
public:
    explicit ImageViewer(Impl& impl);

    void updateRenderHints();
    /// Of the frame's pixels, that in the view's upper left corner.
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
    /// In the scene, while the user selects what to zoom into.
    boost::optional<QPointF> m_selectionStart;
};

} // namespace CommonQt
