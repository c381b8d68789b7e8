/*
 * Shows the frame as a picture that can be scrolled, zoomed and measured with the mouse. Each new
 * frame passes through showFrame, which replaces the picture and then scales the view, either to
 * fit or to the zoom level. A drag in rubber band mode starts at m_selectionStart, shows its size
 * in a tooltip and ends in zoomInto, which changes the zoom through the owner.
 */
#include "common/common_qt/image_viewer.h"

#include "common/common_qt/frame_to_image.h"

#include <QMouseEvent>
#include <QScrollBar>
#include <QToolTip>

#include <algorithm>
#include <cmath>

namespace CommonQt {

VideoViewer::Impl::ImageViewer::ImageViewer(Impl& impl)
    : PictureViewer(impl), m_picture(new CustomFrameItem(m_painter)) {
    // The scene takes ownership of the item.
    scene()->addItem(m_picture);
    // The view paints its background itself.
    viewport()->setAutoFillBackground(false);
    // Qt then doesn't erase the viewport, so drawBackground has to cover everything outside the
    // picture.
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    setDragMode(ScrollHandDrag);
    setBackgroundBrush(impl.backgroundColor);
    updateRenderHints();
    updateScrollBars();
}

void VideoViewer::Impl::ImageViewer::updateRenderHints() {
    setRenderHints(m_impl.antiAlias ? QPainter::Antialiasing | QPainter::SmoothPixmapTransform
                                    : QPainter::RenderHints());
}

QPoint VideoViewer::Impl::ImageViewer::firstPixel() const {
    const QPointF corner = mapToScene(QPoint());
    // Rounds up to the first pixel that is fully visible: 10.3 becomes 11. The corner can be
    // negative if the picture is smaller than the view, hence the lower limit of 0.
    return {std::max(0, int(std::ceil(corner.x()))), std::max(0, int(std::ceil(corner.y())))};
}

void VideoViewer::Impl::ImageViewer::scrollToPixel(const QPoint& pixel) {
    // Scroll bars count view pixels, not frame pixels: at scale 2, pixel 100 is at 200.
    horizontalScrollBar()->setValue(int(pixel.x() * transform().m11()));
    verticalScrollBar()->setValue(int(pixel.y() * transform().m22()));
}

void VideoViewer::Impl::ImageViewer::showFrame() {
    m_picture->setFrame(convertForDisplay(m_impl.frame));
    scalePictures();
}

void VideoViewer::Impl::ImageViewer::releaseFrame() {
    m_picture->setFrame({});
    // Ends a drag that is under way, so that it can't zoom into a later frame.
    m_selectionStart = boost::none;
}

void VideoViewer::Impl::ImageViewer::scalePictures() {
    if (m_picture->hasFrame())
        scene()->setSceneRect(m_picture->boundingRect());
    const QRectF picture = sceneRect();
    // For example, a picture of 1600x900 in a viewport of 800x600 gets the smaller of 0.5 and
    // 0.67, so all of it is visible. An empty rectangle would lead to a division by zero.
    const double scale = m_impl.fit && !picture.isEmpty() ? std::min(viewport()->width() / picture.width(),
                                                                     viewport()->height() / picture.height())
                                                          : zoomedScale();
    setTransform(QTransform::fromScale(scale, scale));
}

/// Draws the background only around the picture. This saves time, because the view is drawn again for each
/// live frame.
void VideoViewer::Impl::ImageViewer::drawBackground(QPainter* painter, const QRectF& area) {
    const QTransform transform = painter->worldTransform();
    // The edges of the picture may cover pixels only partly.
    const QRect picture = transform.mapRect(m_picture->boundingRect()).adjusted(1, 1, -1, -1).toRect();
    painter->save();
    // The rectangles below are in device pixels. Without restore(), later drawing with this
    // painter would lack the view's transform.
    painter->resetTransform();
    for (const QRect& part : QRegion(transform.mapRect(area).toAlignedRect()) - picture)
        painter->fillRect(part, backgroundBrush());
    painter->restore();
}

void VideoViewer::Impl::ImageViewer::mousePressEvent(QMouseEvent* event) {
    QGraphicsView::mousePressEvent(event);
    if (dragMode() == RubberBandDrag)
        m_selectionStart = mapToScene(event->pos());
}

void VideoViewer::Impl::ImageViewer::emitPointAt(const QPointF& mouse) {
    const QPointF point = viewportTransform().inverted().map(mouse);
    const QRectF picture = sceneRect();
    // The right and bottom edges are excluded: if the width is 640, x = 639.9 is inside and 640
    // isn't. For a point outside, the signal carries none.
    const bool inside = m_picture->hasFrame() && point.x() >= 0 && point.x() < picture.width() &&
                        point.y() >= 0 && point.y() < picture.height();
    emit m_impl.owner->sigNewCursorPoint(boost::make_optional(inside, point));
}

void VideoViewer::Impl::ImageViewer::mouseMoveEvent(QMouseEvent* event) {
    PictureViewer::mouseMoveEvent(event);
    if (m_selectionStart && event->buttons() == Qt::LeftButton) {
        const QRect selection = QRectF(*m_selectionStart, mapToScene(event->pos())).normalized().toRect();
        // The position is shown counting from 1, although the first pixel is at 0.
        QToolTip::showText(event->globalPos(), QString("X:%1 Y:%2\nWD:%3 HT:%4")
                                                   .arg(selection.x() + 1)
                                                   .arg(selection.y() + 1)
                                                   .arg(selection.width())
                                                   .arg(selection.height()));
    }
}

void VideoViewer::Impl::ImageViewer::mouseReleaseEvent(QMouseEvent* event) {
    QGraphicsView::mouseReleaseEvent(event);
    if (!m_selectionStart)
        return;
    // Has to be calculated before zoomInto changes the transform.
    const QRectF selection = QRectF(*m_selectionStart, mapToScene(event->pos())).normalized();
    m_selectionStart = boost::none;
    zoomInto(selection);
}

void VideoViewer::Impl::ImageViewer::zoomInto(const QRectF& selection) {
    constexpr double nothing = 1e-12;
    const QRectF picture = sceneRect();
    const bool missesPicture = selection.right() <= 0 || selection.bottom() <= 0 ||
                               selection.left() >= picture.right() || selection.top() >= picture.bottom();
    // A click without a drag selects nothing. A selection with only one side of length 0 passes,
    // because dividing by it gives infinity and std::min then takes the other side.
    if (!m_picture->hasFrame() || missesPicture ||
        (selection.width() <= nothing && selection.height() <= nothing))
        return;
    const double left = std::max(selection.left(), 0.0), top = std::max(selection.top(), 0.0);
    // Has to be off first, because scalePictures ignores the zoom level while the picture is
    // fitted.
    m_impl.owner->setFit(false);
    m_impl.owner->setZoomLevel(
        std::min(width() / (selection.right() - left), height() / (selection.bottom() - top)) *
        devicePixelRatioF());
    // Scrolling comes after the zoom, because the range of the scroll bars depends on the scale.
    horizontalScrollBar()->setValue(static_cast<int>(zoomedScale() * left));
    verticalScrollBar()->setValue(static_cast<int>(zoomedScale() * top));
    emit m_impl.owner->sigNewZoomSelect();
}

void VideoViewer::Impl::ImageViewer::wheelEvent(QWheelEvent* event) {
    const int turn = event->angleDelta().y();
    if (event->modifiers().testFlag(Qt::ControlModifier) || event->angleDelta().isNull()) {
        PictureViewer::wheelEvent(event);
    } else if (turn != 0) {
        QScrollBar& bar = *verticalScrollBar();
        // If the picture is much larger than the view, the maximum is about height * scale, so the
        // step is about 0.08 * 2000 = 160 view pixels at any zoom. The lower limit of 1.0 avoids a
        // division by zero for an empty scene.
        const double step = bar.maximum() * 0.08 / zoomedScale() * 2000 / std::max(sceneRect().height(), 1.0);
        bar.setValue(bar.value() + static_cast<int>(turn < 0 ? step : -step));
    }
}

} // namespace CommonQt
