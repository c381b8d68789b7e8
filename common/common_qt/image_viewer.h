#pragma once

#include "common/common_qt/video_viewer_impl.h"

namespace CommonQt {

class CustomErrorItem;
class CustomFrameItem;

/// The frame as a picture, to be zoomed, fitted and moved, or the text of what went wrong
/// with it. Holds no frame while nobody sees it.
class VideoViewer::Impl::ImageViewer : public QGraphicsView {
public:
    explicit ImageViewer(Impl& impl);

    void updateRenderHints();
    void updateScrollBars();

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void showFrame();
    void showError(const QString& text);
    void showNothing();
    /// By the zoom or into the view.
    void scaleScene();
    void zoomInto(const QRectF& selection);
    void zoomAround(const QPoint& position, double zoom);

    Impl& m_impl;
    // Owned by the scene; one of them at most is seen.
    CustomFrameItem* const m_picture;
    CustomErrorItem* const m_error;
    /// In the scene, while the user selects what to zoom into.
    boost::optional<QPointF> m_selectionStart;
};

} // namespace CommonQt
