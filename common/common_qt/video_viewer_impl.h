#pragma once

#include "common/common_qt/video_viewer.h"

#include <QStackedWidget>

namespace CommonQt {

/// The frame and the settings of a viewer. Its views read them here. Each display mode has a view, which is a
/// `FrameView`.
class VideoViewer::Impl : public QObject {
    Q_OBJECT

public:
    class DefaultViewer;
    template <typename Widget>
    class FrameView;
    template <typename ScrollArea>
    class ScrollingView;
    class PictureViewer;
    class ImageViewer;
    class PixelValueViewer;
    class HistogramViewer;
    class WaterfallViewer;

    explicit Impl(VideoViewer* viewer) : owner(viewer) {}

    /// Returns the view of a display mode, or null if the mode doesn't exist. Creates the view when it is
    /// first needed.
    QWidget* view(DisplayMode mode);
    /// Switches to the view of the display mode, or to the message if there is no frame.
    void showFrame();
    /// Called when the appearance of the pixel values has changed.
    void updateLook();

    VideoViewer* const owner;
    boost::shared_ptr<Common::Log> log;
    bool useOpenGL = false;
    QColor backgroundColor;
    Qt::FocusPolicy focusPolicy = Qt::NoFocus;
    int pixelValueBase = 10;
    int pixelValueTextSize = 1;
    bool imageUnderlay = false;

    DisplayMode displayMode = DisplayMode::Image;
    double zoom = 1;
    bool fit = false;
    bool fullScreen = false;
    bool antiAlias = false;

    Common::FrameHandle frame;
    std::uint64_t firstLine = 0;

    // Owned by the stack.
    QStackedWidget* stack = nullptr;
    DefaultViewer* defaultView = nullptr;
    ImageViewer* imageView = nullptr;
    PixelValueViewer* pixelValueView = nullptr;
    HistogramViewer* histogramView = nullptr;
    WaterfallViewer* waterfallView = nullptr;
    /// The view of the current display mode.
    QWidget* activeView = nullptr;

signals:
    void sigNewFrame();
    void sigZoomLevelChanged();
    void sigFitChanged(bool fit);
};

} // namespace CommonQt
