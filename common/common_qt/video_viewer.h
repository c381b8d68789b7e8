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

    /// `pixelValueBase` is 2, 10 or 16. `pixelValueTextSize` ranges from 0 (small) to 2 (large).
    VideoViewer(QWidget* parent, boost::shared_ptr<Common::Log> log, bool useOpenGL, const QColor& background,
                bool acceptFocus, int pixelValueBase, int pixelValueTextSize, bool imageUnderlay);
    ~VideoViewer() override;

    /// Shows `frame`, or the message if it is null. `firstLine` is where the waterfall starts.
    void setFrame(Common::FrameHandle frame, std::uint64_t firstLine = 0);
    void clear();
    Common::FrameHandle currentFrame() const;
    /// Returns the frame as an image, as it is displayed in the mode `Image`, or null if there is no frame.
    /// Throws if the frame can't be shown. The image may use the frame's own pixels, so copy it if you want
    /// to keep it.
    boost::shared_ptr<QImage> currentImage() const;
    /// Sets the text that is shown while there is no frame.
    void setMessage(const QString& text);
    const QString& message() const;

    void setDisplayMode(DisplayMode mode);

    /// The zoom level is limited to values from 0.01 to 1000.
    void setZoomLevel(double zoom);
    double zoomLevel() const;
    /// If `fit` is true, the picture is fitted into the view, regardless of the zoom level.
    void setFit(bool fit);
    /// In full screen, pictures have no scroll bars.
    void setFullScreen(bool on);
    void setAntiAlias(bool on);
    void setBackgroundColor(const QColor& color);
    /// `ScrollHandDrag` moves the picture. `RubberBandDrag` zooms into the selected area.
    void setDragMode(QGraphicsView::DragMode mode);
    /// `position` is in pixels of the scroll bars for a picture, and in columns and rows for pixel values.
    void setScrollPosition(DisplayMode mode, const QPoint& position);
    void resetScrollPosition();

    void setPixelValueBase(int base);
    void setPixelValueTextSize(int size);
    /// Draws the gray level of each monochrome pixel under its value.
    void setImageUnderlay(bool on);

signals:
    /// The point under the mouse, in pixels of the frame. Not set outside the frame.
    void sigNewCursorPoint(boost::optional<QPointF> point);
    void sigNewZoomSelect();
    /// Value and count of the bar under the mouse.
    void sigNewHistogramPoint(boost::optional<QPoint> point);
    void sigNewDisplayMode(CommonQt::VideoViewer::DisplayMode displayMode);
    /// Emitted when a frame can't be shown. The view shows `message` instead. Also emitted if the base passed
    /// to `setPixelValueBase` isn't supported.
    void sigError(QString message);
    void sigFitChanged(bool fit);
    void sigMouseDoubleClick(QMouseEvent* e);

private:
    class Impl;
    const std::unique_ptr<Impl> m_impl;
};

} // namespace CommonQt
