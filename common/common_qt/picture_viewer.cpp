/*
 * Shows either pictures or an error text in a graphics scene. Changes of the zoom level, the fit,
 * the error or the view's size lead to `scaleScene`, which leaves pictures to the derived class
 * and lays out the error itself. Turning the wheel with Ctrl changes the zoom level through the
 * owner, and then moves the scroll bars.
 */
#include "common/common_qt/picture_viewer.h"

#include <QOpenGLContext>
#include <QOpenGLWidget>
#include <QScrollBar>
#include <QWheelEvent>

namespace CommonQt {

namespace {

bool hasOpenGL() {
    return QOpenGLContext().create();
}

} // namespace

VideoViewer::Impl::PictureViewer::PictureViewer(Impl& impl)
    : ScrollingView(impl), m_errorItem(new CustomErrorItem) {
    if (impl.useOpenGL && hasOpenGL()) {
        setViewport(new QOpenGLWidget);
        // Mouse tracking belongs to the viewport, so a new viewport needs it set again.
        viewport()->setMouseTracking(true);
    }
    setScene(new QGraphicsScene(this));
    scene()->setItemIndexMethod(QGraphicsScene::NoIndex);
    scene()->addItem(m_errorItem);
    setViewportUpdateMode(FullViewportUpdate);
    setFrameStyle(0);

    connect(&impl, &Impl::sigZoomLevelChanged, this, &PictureViewer::scaleScene);
    connect(&impl, &Impl::sigFitChanged, this, [this] {
        // Comes first, because the scroll bars change the size of the viewport, into which the
        // scene is fitted.
        updateScrollBars();
        scaleScene();
    });
}

void VideoViewer::Impl::PictureViewer::updateScrollBars() {
    const auto policy = m_impl.fit || m_impl.fullScreen ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded;
    setHorizontalScrollBarPolicy(policy);
    setVerticalScrollBarPolicy(policy);
}

void VideoViewer::Impl::PictureViewer::onErrorChanged() {
    m_errorItem->setPlainText(error());
    m_errorItem->setVisible(!error().isEmpty());
    if (isVisible())
        scaleScene();
}

void VideoViewer::Impl::PictureViewer::scaleScene() {
    if (error().isEmpty()) {
        scalePictures();
        updatePoint();
        return;
    }
    // The error is shown at its normal size, whatever scale the pictures had.
    resetTransform();
    m_errorItem->setTextWidth(-1); // one line, if there is enough space
    if (m_errorItem->boundingRect().width() > viewport()->width())
        m_errorItem->setTextWidth(viewport()->width());
    scene()->setSceneRect(m_errorItem->boundingRect());
}

/// Changes the zoom level. The point at `position` stays there.
void VideoViewer::Impl::PictureViewer::zoomAround(const QPoint& position, double zoom) {
    const QPointF point = mapToScene(position);
    m_impl.owner->setZoomLevel(zoom);
    emit m_impl.owner->sigNewZoomSelect();
    // If the point was at x = 100 and is now at 110, the shift is 10, and scrolling 10 further
    // brings it back under the mouse.
    const QPoint shift = mapFromScene(point) - position;
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() + shift.x());
    verticalScrollBar()->setValue(verticalScrollBar()->value() + shift.y());
}

void VideoViewer::Impl::PictureViewer::wheelEvent(QWheelEvent* event) {
    const int turn = event->angleDelta().y();
    if (event->modifiers().testFlag(Qt::ControlModifier) && !event->angleDelta().isNull())
        zoomAround(event->position().toPoint(), turn < 0 ? m_impl.zoom / 1.1 : m_impl.zoom * 1.1);
    else
        event->ignore();
}

void VideoViewer::Impl::PictureViewer::resizeEvent(QResizeEvent* event) {
    ScrollingView::resizeEvent(event);
    scaleScene();
}

} // namespace CommonQt
