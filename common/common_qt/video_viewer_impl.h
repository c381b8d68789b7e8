#pragma once

#include "common/common_qt/video_viewer.h"

#include <QStackedWidget>

namespace CommonQt {

/// What the viewer shows and how. Its views read it here; they draw the frame when they come
/// into sight and, while seen, whenever a signal says that something is new.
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

    /// Made at its first use; null for a mode that doesn't exist.
    QWidget* view(DisplayMode mode);
    /// Brings up the view of the frame, or the message when there is none.
    void showFrame();
    /// How the table of pixel values looks has changed.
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
    /// That of the display mode.
    QWidget* activeView = nullptr;

signals:
    void sigNewFrame();
    void sigZoomLevelChanged();
    void sigFitChanged(bool fit);
};

} // namespace CommonQt
