#include "common/common_qt/image_viewer.h"

#include "common/common_qt/frame_items.h"
#include "common/common_qt/frame_to_image.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"

#include <QMouseEvent>
#include <QOpenGLContext>
#include <QOpenGLWidget>
#include <QScrollBar>
#include <QToolTip>

#include <algorithm>

namespace CommonQt {

namespace {

bool hasOpenGL() {
    return QOpenGLContext().create();
}

} // namespace

VideoViewer::Impl::ImageViewer::ImageViewer(Impl& impl)
    : m_impl(impl), m_picture(new CustomFrameItem), m_error(new CustomErrorItem) {
    if (impl.useOpenGL && hasOpenGL())
        setViewport(new QOpenGLWidget);
    setScene(new QGraphicsScene(this));
    scene()->setItemIndexMethod(QGraphicsScene::NoIndex);
    scene()->addItem(m_picture);
    scene()->addItem(m_error);
    setViewportUpdateMode(FullViewportUpdate);
    // The view paints its background itself.
    viewport()->setAutoFillBackground(false);
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    setDragMode(ScrollHandDrag);
    setBackgroundBrush(impl.backgroundColor);
    setFrameStyle(0);
    setMouseTracking(true);
    setFocusPolicy(impl.focusPolicy);
    updateRenderHints();
    updateScrollBars();

    connect(&impl, &Impl::sigNewFrame, this, [this] {
        if (isVisible())
            showFrame();
    });
    connect(&impl, &Impl::sigZoomLevelChanged, this, &ImageViewer::scaleScene);
    connect(&impl, &Impl::sigFitChanged, this, [this] {
        updateScrollBars();
        scaleScene();
    });
}

void VideoViewer::Impl::ImageViewer::updateRenderHints() {
    setRenderHints(m_impl.antiAlias ? QPainter::Antialiasing | QPainter::SmoothPixmapTransform
                                    : QPainter::RenderHints());
}

void VideoViewer::Impl::ImageViewer::updateScrollBars() {
    const auto policy = m_impl.fit || m_impl.fullScreen ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded;
    setHorizontalScrollBarPolicy(policy);
    setVerticalScrollBarPolicy(policy);
}

void VideoViewer::Impl::ImageViewer::showFrame() {
    try {
        m_picture->setFrame(convertForDisplay(m_impl.frame));
        m_error->hide();
        scaleScene();
    } catch (...) {
        showError(QString::fromStdString(Common::currentExceptionText()));
    }
}

void VideoViewer::Impl::ImageViewer::showError(const QString& text) {
    // Told once, not with every frame that has the same fault.
    if (m_error->isVisible() && m_error->toPlainText() == text)
        return;
    m_picture->setFrame({});
    m_error->setPlainText(text);
    m_error->show();
    scaleScene();
    emit m_impl.owner->sigError(text);
}

void VideoViewer::Impl::ImageViewer::showNothing() {
    m_picture->setFrame({});
    m_error->hide();
}

void VideoViewer::Impl::ImageViewer::scaleScene() {
    if (m_error->isVisible()) {
        resetTransform();
        m_error->setTextWidth(-1); // one line, if there is room
        if (m_error->boundingRect().width() > viewport()->width())
            m_error->setTextWidth(viewport()->width());
        scene()->setSceneRect(m_error->boundingRect());
        return;
    }
    if (m_picture->hasFrame())
        scene()->setSceneRect(m_picture->boundingRect());
    const QRectF picture = sceneRect();
    const double scale = m_impl.fit && !picture.isEmpty() ? std::min(viewport()->width() / picture.width(),
                                                                     viewport()->height() / picture.height())
                                                          : m_impl.zoom;
    setTransform(QTransform::fromScale(scale, scale));
}

void VideoViewer::Impl::ImageViewer::mousePressEvent(QMouseEvent* event) {
    QGraphicsView::mousePressEvent(event);
    if (dragMode() == RubberBandDrag)
        m_selectionStart = mapToScene(event->pos());
}

void VideoViewer::Impl::ImageViewer::mouseMoveEvent(QMouseEvent* event) {
    QGraphicsView::mouseMoveEvent(event);
    const QPointF point = mapToScene(event->pos());
    const QRectF picture = sceneRect();
    const bool inside = m_picture->hasFrame() && point.x() >= 0 && point.x() < picture.width() &&
                        point.y() >= 0 && point.y() < picture.height();
    emit m_impl.owner->sigNewCursorPoint(boost::make_optional(inside, point));

    if (m_selectionStart && event->buttons() == Qt::LeftButton) {
        const QRect selection = QRectF(*m_selectionStart, point).normalized().toRect();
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
    const QRectF selection = QRectF(*m_selectionStart, mapToScene(event->pos())).normalized();
    m_selectionStart = boost::none;
    zoomInto(selection);
}

void VideoViewer::Impl::ImageViewer::zoomInto(const QRectF& selection) {
    constexpr double nothing = 1e-12;
    const QRectF picture = sceneRect();
    const bool missesPicture = selection.right() <= 0 || selection.bottom() <= 0 ||
                               selection.left() >= picture.right() || selection.top() >= picture.bottom();
    if (!m_picture->hasFrame() || missesPicture ||
        (selection.width() <= nothing && selection.height() <= nothing))
        return;
    const double left = std::max(selection.left(), 0.0), top = std::max(selection.top(), 0.0);
    m_impl.owner->setFit(false);
    m_impl.owner->setZoomLevel(
        std::min(width() / (selection.right() - left), height() / (selection.bottom() - top)));
    horizontalScrollBar()->setValue(static_cast<int>(m_impl.zoom * left));
    verticalScrollBar()->setValue(static_cast<int>(m_impl.zoom * top));
    emit m_impl.owner->sigNewZoomSelect();
}

void VideoViewer::Impl::ImageViewer::mouseDoubleClickEvent(QMouseEvent* event) {
    emit m_impl.owner->sigMouseDoubleClick(event);
}

void VideoViewer::Impl::ImageViewer::wheelEvent(QWheelEvent* event) {
    if (event->angleDelta().isNull()) {
        event->ignore();
        return;
    }
    const int turn = event->angleDelta().y();
    if (event->modifiers().testFlag(Qt::ControlModifier)) {
        zoomAround(event->position().toPoint(), turn < 0 ? m_impl.zoom / 1.1 : m_impl.zoom * 1.1);
    } else if (turn != 0) {
        QScrollBar& bar = *verticalScrollBar();
        const double step = bar.maximum() * 0.08 / m_impl.zoom * 2000 / std::max(sceneRect().height(), 1.0);
        bar.setValue(bar.value() + static_cast<int>(turn < 0 ? step : -step));
    }
}

/// What lies under the position stays there.
void VideoViewer::Impl::ImageViewer::zoomAround(const QPoint& position, double zoom) {
    const QPointF point = mapToScene(position);
    m_impl.owner->setZoomLevel(zoom);
    emit m_impl.owner->sigNewZoomSelect();
    const QPoint shift = mapFromScene(point) - position;
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() + shift.x());
    verticalScrollBar()->setValue(verticalScrollBar()->value() + shift.y());
}

void VideoViewer::Impl::ImageViewer::leaveEvent(QEvent* event) {
    QGraphicsView::leaveEvent(event);
    emit m_impl.owner->sigNewCursorPoint(boost::none);
}

void VideoViewer::Impl::ImageViewer::showEvent(QShowEvent* event) {
    QGraphicsView::showEvent(event);
    showFrame();
}

void VideoViewer::Impl::ImageViewer::hideEvent(QHideEvent* event) {
    QGraphicsView::hideEvent(event);
    showNothing();
    m_selectionStart = boost::none;
    emit m_impl.owner->sigNewCursorPoint(boost::none);
}

void VideoViewer::Impl::ImageViewer::resizeEvent(QResizeEvent* event) {
    QGraphicsView::resizeEvent(event);
    scaleScene();
}

} // namespace CommonQt
