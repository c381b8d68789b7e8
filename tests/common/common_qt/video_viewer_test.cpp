/*
 * Tests a video widget from the outside: frames go in, mouse and wheel events are sent to its
 * inner graphics view, and the results are read from grabbed pixels, scroll bars and recorded
 * signals. Frames are mostly plain gray on a blue background, so a pixel's color tells whether it
 * belongs to the image. Events are handled before the sending call returns, so tests can check
 * right after it. Most expected numbers follow from the view's size of 400 x 300 and its initial
 * zoom of 1.
 */
#include "common/common_qt/video_viewer.h"
#include "common/data/video_data_type.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QScrollBar>
#include <QTest>
#include <QWheelEvent>

using namespace Common;
using CommonQt::VideoViewer;
using testing::AnyOf;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Returns a gray frame, or one in a format that can't be displayed.
FrameHandle frameOf(unsigned width, unsigned height, VideoFormat format = VideoFormat::Monochrome) {
    // The stride is in bytes: 20 pixels take 20 bytes in gray, but 80 in a 32-bit format.
    const unsigned depth = format == VideoFormat::Monochrome ? 8 : 32, stride = width * depth / 8;
    return testFrame(format, depth, width, stride, height, Pixels(std::size_t(stride) * height, 0x80));
}

/// A visible viewer of 400 x 300 pixels, and the signals that it has emitted.
class VideoViewerTest : public testing::Test {
protected:
    VideoViewerTest() {
        QObject::connect(&viewer, &VideoViewer::sigNewZoomSelect, [this] { ++zooms; });
        QObject::connect(&viewer, &VideoViewer::sigError, [this](const QString& text) { errors << text; });
        QObject::connect(&viewer, &VideoViewer::sigFitChanged, [this](bool fit) { fits << fit; });
        QObject::connect(&viewer, &VideoViewer::sigNewCursorPoint,
                         [this](const boost::optional<QPointF>& point) { cursor = point; });
        viewer.resize(400, 300);
        viewer.show();
    }

    QGraphicsView& picture() { return *viewer.findChild<QGraphicsView*>(); }
    QPoint scrolled() {
        return {picture().horizontalScrollBar()->value(), picture().verticalScrollBar()->value()};
    }
    QRgb seenAt(int x, int y) { return viewer.grab().toImage().pixel(x, y); }

    // Both points are in scene coordinates, and are mapped with the zoom and scroll position at
    // the time of each event.
    void drag(QPointF from, QPointF to) {
        QWidget* area = picture().viewport();
        QTest::mousePress(area, Qt::LeftButton, {}, picture().mapFromScene(from));
        QTest::mouseRelease(area, Qt::LeftButton, {}, picture().mapFromScene(to));
    }
    // An angle of 120 is one notch of a usual wheel. Positive angles turn it away from the user.
    void turnWheel(QPoint position, int angle, Qt::KeyboardModifiers keys) {
        QWheelEvent event(position, picture().viewport()->mapToGlobal(position), {}, {0, angle}, {}, keys,
                          Qt::NoScrollPhase, false);
        QApplication::sendEvent(picture().viewport(), &event);
    }

    VideoViewer viewer{nullptr, {}, false, Qt::blue, false, 10, 1, false};
    int zooms = 0;
    QStringList errors;
    QList<bool> fits;
    boost::optional<QPointF> cursor;
};

TEST_F(VideoViewerTest, ShowsTheFrameOrAMessage) {
    EXPECT_FALSE(picture().isVisible());
    EXPECT_EQ(seenAt(5, 5), qRgb(0, 0, 0));
    viewer.setFrame(frameOf(200, 100));
    // The image is centered and covers x from 100 to 299 and y from 100 to 199, so (5, 5) shows
    // the background.
    EXPECT_EQ(seenAt(200, 150), qRgb(0x80, 0x80, 0x80));
    EXPECT_EQ(seenAt(5, 5), QColor(Qt::blue).rgb());
    EXPECT_EQ(viewer.currentImage()->size(), QSize(200, 100));
    viewer.clear();
    EXPECT_FALSE(picture().isVisible());
    EXPECT_FALSE(viewer.currentImage());
    EXPECT_THAT(errors, IsEmpty());
}

TEST_F(VideoViewerTest, ReleasesTheFrameWhenCleared) {
    const FrameHandle frame = frameOf(20, 10);
    viewer.setFrame(frame);
    viewer.clear();
    // Only the test's own handle is left. A reference kept by the viewer would keep the frame's
    // memory in use.
    EXPECT_EQ(frame.use_count(), 1);
}

TEST_F(VideoViewerTest, DoesNotConvertFramesWhileHidden) {
    viewer.hide();
    // The unsupported format serves as a probe: an attempt to convert the frame would emit an
    // error.
    viewer.setFrame(frameOf(20, 10, VideoFormat::Bgr32));
    EXPECT_THAT(errors, IsEmpty());
    viewer.show();
    EXPECT_THAT(errors, ElementsAre("\"BGR32 32-bit\" Not Supported"));
}

TEST_F(VideoViewerTest, ReportsARepeatedErrorOnce) {
    for (int i = 0; i < 3; ++i)
        viewer.setFrame(frameOf(20, 10, VideoFormat::Bgr32));
    EXPECT_EQ(errors.size(), 1);
    // A frame that can be shown ends the series of equal errors, so the next one is reported
    // again.
    viewer.setFrame(frameOf(400, 300));
    EXPECT_EQ(seenAt(200, 150), qRgb(0x80, 0x80, 0x80));
    viewer.setFrame(frameOf(20, 10, VideoFormat::Bgr32));
    EXPECT_EQ(errors.size(), 2);
}

TEST_F(VideoViewerTest, KeepsItsZoomWithinLimits) {
    for (const auto& [requested, expected] :
         {std::pair(0.0, 0.01), {5000.0, 1000.0}, {5000.0, 1000.0}, {2.5, 2.5}}) {
        viewer.setZoomLevel(requested);
        EXPECT_EQ(viewer.zoomLevel(), expected);
    }
    // The second 5000 doesn't change the level, but is still signaled.
    EXPECT_EQ(zooms, 4) << "told every time";
}

TEST_F(VideoViewerTest, KeepsTheImageFittedWhenResized) {
    viewer.setFrame(frameOf(200, 100));
    viewer.setFit(true);
    viewer.setFit(true);
    // The second call changes nothing and emits no signal.
    EXPECT_THAT(fits, ElementsAre(true));
    // The new size has the image's ratio of 2:1, so the image must reach all corners.
    viewer.resize(800, 400);
    EXPECT_EQ(seenAt(0, 0), qRgb(0x80, 0x80, 0x80));
    EXPECT_EQ(seenAt(799, 399), qRgb(0x80, 0x80, 0x80));
    EXPECT_EQ(viewer.zoomLevel(), 1) << "comes back without the fit";
}

TEST_F(VideoViewerTest, DrawsNoArtifactsBetweenImageAndBackground) {
    viewer.setFrame(frameOf(101, 67));
    // Most of these zooms put the image's edges between screen pixels, for example at a width of
    // 101 * 0.37 = 37.37. An edge blended with the background would give a third color.
    for (const double zoom : {0.01, 0.37, 1.0, 2.61}) {
        viewer.setZoomLevel(zoom);
        const QImage seen = viewer.grab().toImage();
        for (int y = 0; y < seen.height(); ++y)
            for (int x = 0; x < seen.width(); ++x)
                ASSERT_THAT(seen.pixel(x, y), AnyOf(qRgb(0x80, 0x80, 0x80), QColor(Qt::blue).rgb()))
                    << x << ", " << y << " at " << zoom;
    }
}

TEST_F(VideoViewerTest, ZoomsToTheSelectedArea) {
    viewer.setFrame(frameOf(400, 300));
    viewer.setDragMode(QGraphicsView::RubberBandDrag);
    // A click without movement selects nothing and must not zoom.
    drag({100, 60}, {100, 60});
    EXPECT_EQ(zooms, 0);

    viewer.setFit(true);
    drag({50, 10}, {150, 60});
    EXPECT_THAT(fits, ElementsAre(true, false));
    // The selection has 100 x 50 pixels, and the smaller of 400 / 100 and 300 / 50 is used so that
    // all of it stays visible. Its corner (50, 10) then lies at (200, 40). The tolerance of 8 is
    // two image pixels at this zoom.
    EXPECT_NEAR(viewer.zoomLevel(), 4, 0.1);
    EXPECT_NEAR(scrolled().x(), 200, 8);
    EXPECT_NEAR(scrolled().y(), 40, 8);
}

TEST_F(VideoViewerTest, ClipsTheSelectionToTheImage) {
    viewer.setFrame(frameOf(200, 100)); // with 100 pixels around it
    viewer.setDragMode(QGraphicsView::RubberBandDrag);
    // These three lie above and left of the image, left of it, and right of it. The last two share
    // rows with the image but no columns.
    drag({-50, -60}, {-10, -20});
    drag({-50, 10}, {-10, 60});
    drag({210, 10}, {290, 60});
    EXPECT_EQ(viewer.zoomLevel(), 1) << "nothing was selected";
    // The part left of the image is cut off, which leaves 95 columns and a zoom of 400 / 95, about
    // 4.21. Row 10 then lies at 42.
    drag({-5, 10}, {95, 60});
    EXPECT_NEAR(viewer.zoomLevel(), 400.0 / 95, 1e-9);
    EXPECT_EQ(scrolled(), QPoint(0, 42));
}

TEST_F(VideoViewerTest, ZoomsAroundTheCursorWithTheWheel) {
    viewer.setFrame(frameOf(800, 600));
    const QPoint position(300, 50);
    const QPointF before = picture().mapToScene(position);
    turnWheel(position, 120, Qt::ControlModifier);
    EXPECT_DOUBLE_EQ(viewer.zoomLevel(), 1.1);
    // A single notch is expected to emit two signals.
    EXPECT_EQ(zooms, 2);
    const QPointF after = picture().mapToScene(position);
    // Scroll bars hold whole pixels, so the point under the cursor may move slightly.
    EXPECT_LE((after - before).manhattanLength(), 2);
    turnWheel(position, -120, Qt::ControlModifier);
    EXPECT_DOUBLE_EQ(viewer.zoomLevel(), 1);
}

TEST_F(VideoViewerTest, ScrollsWithTheWheel) {
    viewer.setFrame(frameOf(800, 600));
    viewer.setScrollPosition(VideoViewer::DisplayMode::Image, {30, 100});
    const int range = picture().verticalScrollBar()->maximum();
    turnWheel({9, 9}, -120, {});
    // The step is 8% of the range, scaled by 2000 over the image's height. A range of 300 would
    // give 24 * 2000 / 600 = 80.
    EXPECT_EQ(scrolled(), QPoint(30, 100 + int(range * 0.08 * 2000 / 600)));
    turnWheel({9, 9}, 120, {});
    EXPECT_EQ(scrolled(), QPoint(30, 100));
    viewer.resetScrollPosition();
    EXPECT_EQ(scrolled(), QPoint());
}

TEST_F(VideoViewerTest, ReportsThePixelUnderTheCursor) {
    viewer.setFrame(frameOf(200, 100));
    viewer.setZoomLevel(2);
    QWidget* area = picture().viewport();
    QTest::mouseMove(area, {101, 75});
    ASSERT_TRUE(cursor);
    // At zoom 2 the image is 200 pixels high and starts at y = 50. The center of the screen pixel
    // counts: (101 + 0.5) / 2 = 50.75 and (75 + 0.5 - 50) / 2 = 12.75.
    EXPECT_EQ(*cursor, QPointF(50.75, 12.75));
    QTest::mouseMove(area, {101, 20});
    EXPECT_FALSE(cursor) << "above the picture";
    QTest::mouseMove(area, {101, 75});
    // The mouse doesn't move here, so clearing itself must withdraw the point.
    viewer.clear();
    EXPECT_FALSE(cursor);
}

TEST_F(VideoViewerTest, UpdatesTheCursorPixelWhenTheImageMoves) {
    viewer.setFrame(frameOf(800, 600));
    // This is the only mouse movement. All later points must come from the viewer itself when it
    // scrolls, zooms, fits or gets another frame.
    QTest::mouseMove(picture().viewport(), {100, 50});
    viewer.setScrollPosition(VideoViewer::DisplayMode::Image, {30, 20});
    EXPECT_EQ(cursor.value_or(QPointF()), QPointF(130.5, 70.5));
    turnWheel({100, 50}, -120, {});
    EXPECT_EQ(cursor.value_or(QPointF()), QPointF(130.5, scrolled().y() + 50.5));
    viewer.resetScrollPosition();
    viewer.setZoomLevel(2);
    EXPECT_EQ(cursor.value_or(QPointF()), QPointF((scrolled().x() + 100.5) / 2, (scrolled().y() + 50.5) / 2));
    viewer.setFit(true);
    viewer.setFrame(frameOf(400, 300));
    // The fitted image has the size of the view, so it is neither scaled nor scrolled.
    EXPECT_EQ(cursor.value_or(QPointF()), QPointF(100.5, 50.5));
}

TEST_F(VideoViewerTest, ReportsTheDisplayedPixelInAFittedImage) {
    // 1117 columns don't fit evenly into the view, so some are skipped and rounding decides which
    // one is shown.
    constexpr unsigned width = 1117, height = 100;
    Pixels pixels(width * height);
    // Neighboring columns get different values that fit into a byte, so being off by one column is
    // noticed.
    for (unsigned i = 0; i < pixels.size(); ++i)
        pixels[i] = std::uint8_t(i % width % 251);
    viewer.setFit(true);
    viewer.setFrame(testFrame(VideoFormat::Monochrome, 8, width, width, height, pixels));
    const QImage seen = viewer.grab().toImage();
    // Check each of the screen's pixels. Within widgets, Qt only reports whole points.
    for (int x = 0; x < seen.width(); ++x) {
        const QPointF position(x / viewer.devicePixelRatioF(), 150);
        // Only the window and screen positions keep the fraction of a point that occurs on scaled
        // screens.
        QMouseEvent event(QEvent::MouseMove, position.toPoint(), position, position, Qt::NoButton, {}, {});
        QApplication::sendEvent(picture().viewport(), &event);
        ASSERT_TRUE(cursor);
        EXPECT_EQ(qRed(seen.pixel(x, seen.height() / 2)), int(cursor->x()) % 251) << x;
    }
}

TEST_F(VideoViewerTest, RejectsAnUnsupportedNumberBase) {
    viewer.setPixelValueBase(16);
    viewer.setPixelValueBase(8);
    EXPECT_THAT(errors, ElementsAre("Base \"8\" is not supported"));
}

} // namespace
