#pragma once

#include "common/common_qt/frame_items.h"
#include "common/common_qt/frame_view.h"

namespace CommonQt {

/// A view that draws frames as pictures, to be zoomed and fitted, or the text of what went wrong
/// with them.
class VideoViewer::Impl::PictureViewer : public ScrollingView<QGraphicsView> {
public:
    virtual void updateScrollBars();

protected:
    explicit PictureViewer(Impl& impl);

    /// By the zoom or into the view.
    virtual void scalePictures() = 0;
    void zoomAround(const QPoint& position, double zoom);
    /// Of Qt's pixels for one of a frame. The zoom counts the screen's, which may be smaller.
    double zoomedScale() const { return m_impl.zoom / devicePixelRatioF(); }

    void onErrorChanged() override;
    void wheelEvent(QWheelEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

    /// For all pictures of the scene.
    ScaledPainter m_painter;

private:
    void scaleScene();

    CustomErrorItem* const m_errorItem; // owned by the scene
};

} // namespace CommonQt
