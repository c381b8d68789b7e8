#pragma once

#include "common/common_qt/frame_items.h"
#include "common/common_qt/frame_view.h"

namespace CommonQt {

/// The base class of views that show frames as pictures, which can be zoomed and fitted into the view. If a
/// frame can't be shown, the view shows the reason.
class VideoViewer::Impl::PictureViewer : public ScrollingView<QGraphicsView> {
public:
    virtual void updateScrollBars();

protected:
    explicit PictureViewer(Impl& impl);

    /// Scales the pictures by the zoom level, or fits them into the view.
    virtual void scalePictures() = 0;
    void zoomAround(const QPoint& position, double zoom);
    /// Returns the number of Qt's pixels for one pixel of the frame. The zoom level refers to physical
    /// pixels, which may be smaller.
    double zoomedScale() const { return m_impl.zoom / devicePixelRatioF(); }

    void onErrorChanged() override;
    void wheelEvent(QWheelEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

    /// Shared by all pictures in the scene.
    ScaledPainter m_painter;

private:
    void scaleScene();

    CustomErrorItem* const m_errorItem; // owned by the scene
};

} // namespace CommonQt
