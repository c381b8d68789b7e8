#pragma once

#include "common/common_qt/video_viewer_impl.h"

namespace CommonQt {

class CustomErrorItem;

/// The frame as a picture, to be zoomed, fitted and moved. Its scene holds the picture, or
/// the text of what went wrong with it, for as long as the view is seen.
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
    /// By the zoom or into the view.
    void scaleScene();
    void zoomInto(const QRectF& selection);
    void zoomAround(const QPoint& position, double zoom);
    bool showsPicture() const { return !m_error && !scene()->items().isEmpty(); }

    Impl& m_impl;
    /// Null while there is none.
    CustomErrorItem* m_error = nullptr;
    /// In the scene, while the user selects what to zoom into.
    boost::optional<QPointF> m_selectionStart;
};

} // namespace CommonQt
