/*
 * Keeps the frame and the settings in Impl and switches between the views of the display modes in
 * a stack. A setter stores its value first and then notifies the views, because they read it from
 * Impl. The message view and the picture view exist from the constructor on, so they are used
 * without a check. The other views are created when their mode is first selected and may be null
 * until then. A new frame goes through setFrame to Impl::showFrame, which either signals the
 * visible view or brings the right one to the front.
 */
#include "common/common_qt/video_viewer.h"

#include "common/common_qt/default_viewer.h"
#include "common/common_qt/frame_to_image.h"
#include "common/common_qt/histogram_viewer.h"
#include "common/common_qt/image_viewer.h"
#include "common/common_qt/pixel_value_viewer.h"
#include "common/common_qt/qt_helper.h"
#include "common/common_qt/waterfall_viewer.h"

#include <QScrollBar>
#include <QVBoxLayout>

#include <algorithm>

namespace CommonQt {

VideoViewer::VideoViewer(QWidget* parent, boost::shared_ptr<Common::Log> log, bool useOpenGL,
                         const QColor& background, bool acceptFocus, int pixelValueBase,
                         int pixelValueTextSize, bool imageUnderlay)
    : QWidget(parent), m_impl(std::make_unique<Impl>(this)) {
    // The settings must be complete before the first view is created below, since views read them
    // from Impl.
    m_impl->log = log;
    m_impl->useOpenGL = useOpenGL;
    m_impl->backgroundColor = background;
    m_impl->focusPolicy = acceptFocus ? Qt::StrongFocus : Qt::NoFocus;
    m_impl->pixelValueBase = pixelValueBase;
    m_impl->pixelValueTextSize = pixelValueTextSize;
    m_impl->imageUnderlay = imageUnderlay;

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    m_impl->stack = new QStackedWidget;
    layout->addWidget(m_impl->stack);
    // The first widget in a stack becomes its current one, so the message is visible until a frame
    // arrives.
    m_impl->defaultView = new Impl::DefaultViewer(*m_impl);
    m_impl->stack->addWidget(m_impl->defaultView);
    // Creates the picture view right away. Setters such as setAntiAlias and setDragMode depend on
    // this, as they use imageView without checking it.
    m_impl->activeView = m_impl->view(DisplayMode::Image);
    connect(m_impl.get(), &Impl::sigFitChanged, this, &VideoViewer::sigFitChanged);
}

VideoViewer::~VideoViewer() {
    // Delete the views first, because they use other members until they are destroyed. They shouldn't emit
    // signals any more.
    blockSignals(true);
    // The stack owns all views. Left to QWidget's destructor, they would be deleted only after
    // m_impl is gone.
    delete m_impl->stack;
}

// The stack takes ownership of a new view. Adding it doesn't make it visible; that is up to
// showFrame.
QWidget* VideoViewer::Impl::view(DisplayMode mode) {
    switch (mode) {
    case DisplayMode::Image:
        if (!imageView)
            stack->addWidget(imageView = new ImageViewer(*this));
        return imageView;
    case DisplayMode::PixelValue:
        if (!pixelValueView)
            stack->addWidget(pixelValueView = new PixelValueViewer(*this));
        return pixelValueView;
    case DisplayMode::Histogram:
        if (!histogramView)
            stack->addWidget(histogramView = new HistogramViewer(*this));
        return histogramView;
    case DisplayMode::Waterfall:
        if (!waterfallView)
            stack->addWidget(waterfallView = new WaterfallViewer(*this));
        return waterfallView;
    default:
        return nullptr;
    }
}

// A null frame leads to the message, whatever the mode is. The signal is needed only if the view
// stays the same, because then no change of visibility triggers the drawing.
void VideoViewer::Impl::showFrame() {
    QWidget* view = frame && activeView ? activeView : defaultView;
    if (stack->currentWidget() == view)
        emit sigNewFrame();
    else
        stack->setCurrentWidget(view); // this draws the frame, because the view becomes visible
}

void VideoViewer::setFrame(Common::FrameHandle frame, std::uint64_t firstLine) {
    // Both values must be set before showFrame, because the visible view reads them while it is
    // called.
    m_impl->frame = frame;
    m_impl->firstLine = firstLine;
    m_impl->showFrame();
}

void VideoViewer::clear() {
    setFrame({}, 0);
}

Common::FrameHandle VideoViewer::currentFrame() const {
    return m_impl->frame;
}

boost::shared_ptr<QImage> VideoViewer::currentImage() const {
    return m_impl->frame ? frameToImage(convertForDisplay(m_impl->frame)) : nullptr;
}

void VideoViewer::setMessage(const QString& text) {
    m_impl->defaultView->setMessage(text);
}

const QString& VideoViewer::message() const {
    return m_impl->defaultView->message();
}

void VideoViewer::setDisplayMode(DisplayMode mode) {
    if (mode == m_impl->displayMode)
        return;
    const OverrideCursor wait(Qt::WaitCursor);
    // An unknown mode leaves the viewer unchanged, because nothing has been stored yet.
    QWidget* view = m_impl->view(mode);
    if (!view)
        return;
    // Saved because displayMode is overwritten before the scroll position is carried over. That
    // happens last, when the new view has already been brought to the front.
    const DisplayMode previous = m_impl->displayMode;
    m_impl->activeView = view;
    m_impl->displayMode = mode;
    emit sigNewDisplayMode(mode);
    m_impl->showFrame();
    // Keep the same pixel in the upper left corner when switching between the picture and the table.
    if (previous == DisplayMode::Image && mode == DisplayMode::PixelValue)
        m_impl->pixelValueView->scrollToPixel(m_impl->imageView->firstPixel());
    else if (previous == DisplayMode::PixelValue && mode == DisplayMode::Image)
        m_impl->imageView->scrollToPixel(m_impl->pixelValueView->firstPixel());
}

void VideoViewer::setZoomLevel(double zoom) {
    // Clamped before the comparison, so asking for 2000 at level 1000 doesn't make the views scale
    // again. sigNewZoomSelect is emitted for every call, even if the level stays the same.
    zoom = std::clamp(zoom, 0.01, 1000.0);
    if (zoom != m_impl->zoom) {
        m_impl->zoom = zoom;
        emit m_impl->sigZoomLevelChanged();
    }
    emit sigNewZoomSelect();
}

double VideoViewer::zoomLevel() const {
    return m_impl->zoom;
}

void VideoViewer::setFit(bool fit) {
    if (fit == m_impl->fit)
        return;
    m_impl->fit = fit;
    // The constructor connects this to the public signal of the same name, so views and users of
    // the viewer are both told.
    emit m_impl->sigFitChanged(fit);
}

void VideoViewer::setFullScreen(bool on) {
    m_impl->fullScreen = on;
    m_impl->imageView->updateScrollBars();
    // A waterfall view that is created later calls updateScrollBars in its constructor.
    if (m_impl->waterfallView)
        m_impl->waterfallView->updateScrollBars();
}

void VideoViewer::setAntiAlias(bool on) {
    m_impl->antiAlias = on;
    m_impl->imageView->updateRenderHints();
}

void VideoViewer::setBackgroundColor(const QColor& color) {
    m_impl->backgroundColor = color;
    m_impl->imageView->setBackgroundBrush(color);
}

void VideoViewer::setDragMode(QGraphicsView::DragMode mode) {
    m_impl->imageView->setDragMode(mode);
}

// Does nothing for the histogram and the waterfall, or if the table of pixel values hasn't been
// created yet.
void VideoViewer::setScrollPosition(DisplayMode mode, const QPoint& position) {
    if (mode == DisplayMode::Image) {
        m_impl->imageView->horizontalScrollBar()->setValue(position.x());
        m_impl->imageView->verticalScrollBar()->setValue(position.y());
    } else if (mode == DisplayMode::PixelValue && m_impl->pixelValueView) {
        m_impl->pixelValueView->scrollToPixel(position);
    }
}

void VideoViewer::resetScrollPosition() {
    setScrollPosition(m_impl->displayMode, {});
}

void VideoViewer::Impl::updateLook() {
    if (pixelValueView)
        pixelValueView->updateLook();
}

void VideoViewer::setPixelValueBase(int base) {
    if (base == m_impl->pixelValueBase)
        return;
    // An unsupported base such as 8 is reported, and the previous one stays in use.
    if (base == 2 || base == 10 || base == 16) {
        m_impl->pixelValueBase = base;
        m_impl->updateLook();
    } else {
        emit sigError(QString("Base \"%1\" is not supported").arg(base));
    }
}

void VideoViewer::setPixelValueTextSize(int size) {
    if (size == m_impl->pixelValueTextSize)
        return;
    m_impl->pixelValueTextSize = size;
    m_impl->updateLook();
}

void VideoViewer::setImageUnderlay(bool on) {
    if (on == m_impl->imageUnderlay)
        return;
    m_impl->imageUnderlay = on;
    m_impl->updateLook();
}

} // namespace CommonQt
