/*
 * Stacks frames with consecutive numbers from top to bottom until the view is full. showFrame
 * starts with the viewer's current frame and goes on with frames that the existing strips still
 * hold. Scene coordinates are unscaled frame pixels, so scaling is left to the view's
 * transformation, and emitPointAt can turn a position into a line number.
 */
#include "common/common_qt/waterfall_viewer.h"

#include "common/common_qt/frame_to_image.h"
#include "common/data/video_data_type.h"

#include <QScrollBar>

#include <algorithm>

namespace CommonQt {

VideoViewer::Impl::WaterfallViewer::WaterfallViewer(Impl& impl) : PictureViewer(impl) {
    setBackgroundBrush(Qt::black);
    setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    // Otherwise, setTransform would scroll to hold the center or the mouse position in place.
    setTransformationAnchor(NoAnchor);
    WaterfallViewer::updateScrollBars();
}

void VideoViewer::Impl::WaterfallViewer::updateScrollBars() {
    PictureViewer::updateScrollBars();
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff); // the picture is never higher than the view
}

void VideoViewer::Impl::WaterfallViewer::showFrame() {
    Common::FrameHandle frame = m_impl.frame;
    const Common::DataTypeHandle type = frame->getDataType();
    if (type->getType() != Common::DataType::Type::Video)
        raiseNotSupported(*type);
    const std::uint32_t width = getWidth(type), height = getHeight(type);
    // A width of 0 would also cause a division by zero in the scale below.
    if (height == 0 || width == 0)
        Common::raiseUnlogged("No video available");

    const double scale = m_impl.fit ? std::max(viewport()->width(), 1) / double(width) : zoomedScale();
    // The view's height in frame rows: 600 pixels at scale 0.5 have room for 1200 rows.
    const double limit = viewport()->height() / scale;
    std::vector<Strip> strips;
    double y = 0;
    int firstRow = m_impl.firstLine < height ? int(m_impl.firstLine) : 0;
    // Ends at the first number that no strip holds, so there are no gaps. Only the top strip
    // starts at firstLine; the exchange makes all others start at row 0.
    for (std::uint64_t number = frame->getFrameNumber(); frame && y < limit; frame = shownFrame(++number)) {
        strips.push_back(takeStrip(frame, std::exchange(firstRow, 0)));
        strips.back().picture->setPos(0, y);
        y += strips.back().picture->boundingRect().height();
    }
    // Must wait until the loop is done, because takeStrip and shownFrame search the old list.
    // Strips that weren't taken over are destroyed here, and their pictures leave the scene.
    m_strips = std::move(strips);
    scene()->setSceneRect(0, 0, width, std::min(y, limit));
    setTransform(QTransform::fromScale(scale, scale));
    verticalScrollBar()->setValue(0);
}

VideoViewer::Impl::WaterfallViewer::Strip
VideoViewer::Impl::WaterfallViewer::takeStrip(const Common::FrameHandle& frame, int firstRow) {
    // Moving a matching strip keeps its picture, so the frame doesn't have to be set again.
    for (Strip& strip : m_strips)
        if (strip.frame == frame && strip.firstRow == firstRow)
            return std::move(strip);
    Strip strip{frame, firstRow, std::make_unique<CustomFrameItem>(m_painter)};
    strip.picture->setFrame(frame, firstRow);
    scene()->addItem(strip.picture.get());
    return strip;
}

Common::FrameHandle VideoViewer::Impl::WaterfallViewer::shownFrame(std::uint64_t number) const {
    for (const Strip& strip : m_strips)
        if (strip.frame && strip.frame->getFrameNumber() == number)
            return strip.frame;
    return {};
}

void VideoViewer::Impl::WaterfallViewer::releaseFrame() {
    m_strips.clear();
}

void VideoViewer::Impl::WaterfallViewer::scalePictures() {
    // There may be space for more frames now.
    if (isVisible() && m_impl.frame)
        refresh();
}

void VideoViewer::Impl::WaterfallViewer::emitPointAt(const QPointF& mouse) {
    const QPointF point = viewportTransform().inverted().map(mouse);
    if (!error().isEmpty() || !scene()->itemAt(point, {})) {
        clearPoint();
        return;
    }
    const std::uint64_t lines =
        getHeight(m_impl.frame->getDataType()) * m_impl.frame->getFrameNumber() + m_impl.firstLine;
    emit m_impl.owner->sigNewCursorPoint(QPointF(point.x(), point.y() + double(lines)));
}

} // namespace CommonQt
