#pragma once

#include "common/data/frame.h"
#include "common/system/log.h"

#include <boost/optional.hpp>

#include <QColor>
#include <QGraphicsView>
#include <QImage>
#include <QPointF>
#include <QWidget>

#include <cstdint>
#include <memory>

class QMouseEvent;

namespace CommonQt {

/// Shows a camera's latest frame as a picture, as pixel values, as a histogram or as a waterfall. Each
/// display mode has a view. Only the visible view converts the frame, during `setFrame`, and draws it. GUI
/// thread only.
///
/// `benchmarks/video_viewer` measures how much longer the other display modes take than the picture.
class VideoViewer : public QWidget {
    Q_OBJECT

public:
    enum class DisplayMode : int { Image = 0, PixelValue = 1, Histogram = 2, Waterfall = 3 };

    /// `pixelValueBase` is 2, 10 or 16; `pixelValueTextSize` 0 (small) to 2 (large).
    VideoViewer(QWidget* parent, boost::shared_ptr<Common::Log> log, bool useOpenGL, const QColor& background,
                bool acceptFocus, int pixelValueBase, int pixelValueTextSize, bool imageUnderlay);
    ~VideoViewer() override;

    /// An empty frame brings up the message. `firstLine` is where the waterfall starts.
    void setFrame(Common::FrameHandle frame, std::uint64_t firstLine = 0);
    void clear();
    Common::FrameHandle currentFrame() const;
    /// As it is displayed; empty without a frame, and raises for one that can't be shown.
    /// The pixels may be the frame's own: copy the image to keep it.
    boost::shared_ptr<QImage> currentImage() const;
    /// What stands in the view while there is no frame.
    void setMessage(const QString& text);
    const QString& message() const;

    void setDisplayMode(DisplayMode mode);

    /// Kept within 0.01 and 1000.
    void setZoomLevel(double zoom);
    double zoomLevel() const;
    /// The picture fills the view, whatever the zoom.
    void setFit(bool fit);
    /// Without scroll bars.
    void setFullScreen(bool on);
    void setAntiAlias(bool on);
    void setBackgroundColor(const QColor& color);
    /// `ScrollHandDrag` moves the picture, `RubberBandDrag` zooms into what is selected.
    void setDragMode(QGraphicsView::DragMode mode);
    /// In pixels of the scroll bars for a picture, in columns and rows for pixel values.
    void setScrollPosition(DisplayMode mode, const QPoint& position);
    void resetScrollPosition();

    void setPixelValueBase(int base);
    void setPixelValueTextSize(int size);
    /// Draws each monochrome pixel's grey under its value.
    void setImageUnderlay(bool on);

signals:
    /// In the frame's pixels; none outside the frame.
    void sigNewCursorPoint(boost::optional<QPointF> point);
    void sigNewZoomSelect();
    /// Level and count of the bar under the cursor.
    void sigNewHistogramPoint(boost::optional<QPoint> point);
    void sigNewDisplayMode(CommonQt::VideoViewer::DisplayMode displayMode);
    /// What the view shows in place of a frame that it can't show.
    void sigError(QString message);
    void sigFitChanged(bool fit);
    void sigMouseDoubleClick(QMouseEvent* e);

private:
    class Impl;
    const std::unique_ptr<Impl> m_impl;
};

} // namespace CommonQt
