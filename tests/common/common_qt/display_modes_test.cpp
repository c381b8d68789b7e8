#include "common/common_qt/pixel_samples.h"
#include "common/common_qt/video_viewer.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTest>
#include <QWheelEvent>

using namespace Common;
using CommonQt::VideoViewer;
using testing::ElementsAre;

namespace {

FrameHandle monochrome(unsigned width, unsigned height, unsigned depth = 8) {
    const unsigned stride = width * (depth > 8 ? 2 : 1);
    return testFrame(VideoFormat::Monochrome, depth, width, stride, height,
                     Pixels(std::size_t(stride) * height, 0x20));
}

constexpr QPoint noBar(-1, -1);

class DisplayModesTest : public testing::Test {
protected:
    DisplayModesTest() {
        QObject::connect(&viewer, &VideoViewer::sigError, [this](const QString& text) { errors << text; });
        QObject::connect(&viewer, &VideoViewer::sigNewCursorPoint,
                         [this](const boost::optional<QPointF>& point) { cursor = point; });
        QObject::connect(&viewer, &VideoViewer::sigNewHistogramPoint,
                         [this](const boost::optional<QPoint>& point) { bar = point; });
        viewer.resize(300, 200);
        viewer.show();
    }

    QWidget& seen() { return *viewer.findChild<QStackedWidget*>()->currentWidget(); }
    QAbstractScrollArea& area() { return dynamic_cast<QAbstractScrollArea&>(seen()); }
    QPoint scrolled() { return {area().horizontalScrollBar()->value(), area().verticalScrollBar()->value()}; }
    void moveMouse(QWidget& widget, QPoint position) {
        QMouseEvent event(QEvent::MouseMove, position, Qt::NoButton, {}, {});
        QApplication::sendEvent(&widget, &event);
    }
    QPoint barAt(int x) {
        moveMouse(seen(), {x, 5});
        return bar.value_or(noBar);
    }
    /// Returns how many pixels of a column have this color, counted from the bottom.
    int heightAt(int x, QColor color = Qt::white) {
        const QImage image = viewer.grab().toImage();
        int height = 0;
        while (height < image.height() && image.pixelColor(x, image.height() - 1 - height) == color)
            ++height;
        return height;
    }

    VideoViewer viewer{nullptr, {}, false, Qt::blue, false, 10, 1, false};
    QStringList errors;
    boost::optional<QPointF> cursor;
    boost::optional<QPoint> bar;
};

TEST_F(DisplayModesTest, HistogramShowsABarForEachPixelValue) {
    viewer.setDisplayMode(VideoViewer::DisplayMode::Histogram);
    viewer.setFrame(
        testFrame(VideoFormat::Monochrome, 8, 3, 4, 3, {77, 77, 77, 9, 77, 77, 78, 9, 78, 78, 200, 9}));
    EXPECT_EQ(heightAt(77), 200);
    EXPECT_EQ(heightAt(78), 120);
    EXPECT_EQ(heightAt(200), 40);
    EXPECT_EQ(heightAt(76) + heightAt(79) + heightAt(9), 0);
    EXPECT_EQ(barAt(78), QPoint(78, 3));
    EXPECT_EQ(barAt(260), noBar);
    viewer.resize(520, 200);
    EXPECT_EQ(heightAt(2 * 78) + heightAt(2 * 78 + 1), 240) << "without a new frame";
    EXPECT_EQ(barAt(2 * 78 + 1), QPoint(78, 3));
    viewer.setFrame(monochrome(1, 1));
    EXPECT_EQ(bar.value_or(noBar), QPoint(78, 0)) << "below the same cursor";
}

TEST_F(DisplayModesTest, HistogramGroupsValuesIfTooManyForItsWidth) {
    viewer.resize(800, 200);
    viewer.setDisplayMode(VideoViewer::DisplayMode::Histogram);
    // The second value has more bits than the format allows.
    viewer.setFrame(testFrame(VideoFormat::Monochrome, 12, 2, 4, 1, words({1000, 0xF000 + 1000})));
    EXPECT_EQ(heightAt(195), 200);
    EXPECT_EQ(barAt(195), QPoint(998, 2));
}

TEST_F(DisplayModesTest, ShowsColorHistogramsSideBySide) {
    viewer.resize(1200, 100);
    viewer.setDisplayMode(VideoViewer::DisplayMode::Histogram);
    const struct {
        VideoFormat format;
        unsigned depth;
        Pixels pixel; // red 10, green 20, blue 30
        int chartWidth;
    } cases[] = {{VideoFormat::Rgb24, 24, {10, 20, 30}, 400},
                 {VideoFormat::Bgr24, 24, {30, 20, 10}, 400},
                 {VideoFormat::Rgb32, 32, {10, 20, 30, 40}, 300},
                 {VideoFormat::Bgr32, 32, {30, 20, 10, 40}, 300}};
    for (const auto& [format, depth, pixel, chartWidth] : cases) {
        SCOPED_TRACE(videoFormatToString(format).c_str());
        viewer.setFrame(testFrame(format, depth, 1, unsigned(pixel.size()), 1, pixel));
        EXPECT_EQ(heightAt(10, Qt::red), 100);
        EXPECT_EQ(heightAt(chartWidth + 20, Qt::green), 100);
        EXPECT_EQ(heightAt(2 * chartWidth + 30, Qt::cyan), 100);
        EXPECT_EQ(barAt(2 * chartWidth + 30), QPoint(30, 1));
    }
    EXPECT_EQ(barAt(3 * 300 + 40), noBar);
}

TEST_F(DisplayModesTest, EachModeReportsAnUnsupportedFormatOnce) {
    const FrameHandle planar = testFrame(VideoFormat::Yuv420Planar, 8, 4, 4, 4, Pixels(24));
    const std::pair<VideoViewer::DisplayMode, const char*> cases[] = {
        {VideoViewer::DisplayMode::Histogram, "\"YUV 4:2:0 [NV12] 8-bit\" Not Supported"},
        {VideoViewer::DisplayMode::PixelValue, "\"YUV 4:2:0 [NV12] 8-bit\" Not Supported"},
        {VideoViewer::DisplayMode::Waterfall, "Video format \"YUV 4:2:0 [NV12]\" is not supported."}};
    for (const auto& [mode, text] : cases) {
        SCOPED_TRACE(text);
        errors.clear();
        viewer.setDisplayMode(mode);
        viewer.setFrame(planar);
        viewer.setFrame(planar);
        EXPECT_THAT(errors, ElementsAre(text));
        const QImage withText = viewer.grab().toImage();
        viewer.setFrame(monochrome(300, 200));
        EXPECT_NE(viewer.grab().toImage(), withText);
        viewer.setFrame(planar);
        EXPECT_EQ(errors.size(), 2);
    }
}

TEST(PixelSamples, AreWrittenInRgbOrderAndTheChosenBase) {
    const struct {
        VideoFormat format;
        unsigned depth;
        Pixels pixel;
        unsigned base;
        const char* text;
    } cases[] = {
        {VideoFormat::Monochrome, 10, words({700}), 2, "1010111100"},
        {VideoFormat::Monochrome, 10, words({700}), 10, "0700"},
        {VideoFormat::Monochrome, 10, words({700}), 16, "2BC"},
        {VideoFormat::BayerGrbg, 8, {10}, 16, "0A"},
        {VideoFormat::Monochrome, 64, Pixels(8, 0xFF), 10, "18446744073709551615"},
        {VideoFormat::Bgr24, 24, {1, 2, 3}, 10, "003,002,001"},
        {VideoFormat::Bgr48, 48, words({65535, 5, 300}), 10, "00300,00005,65535"},
        {VideoFormat::Rgb32, 32, {1, 2, 3, 4}, 10, "001,002,003,004"},
        {VideoFormat::Bgr32, 32, {1, 2, 3, 4}, 10, "003,002,001,004"},
        {VideoFormat::Rgb30, 30, {0x01, 0x08, 0x30, 0x00}, 10, "0001,0002,0003"},
        {VideoFormat::Bgr30, 30, {0x01, 0x08, 0x30, 0x00}, 10, "0003,0002,0001"},
        {VideoFormat::Yuv422, 8, {200, 128}, 10, "200,128"},
    };
    for (const auto& [format, depth, pixel, base, text] : cases) {
        const auto bytes = unsigned(pixel.size());
        const auto samples = CommonQt::pixelSamples(*VideoDataType::create(depth, 1, bytes, 1, format));
        EXPECT_EQ(samples.pixelBytes(), bytes);
        std::string written;
        samples.write(pixel.data(), base, samples.digits(base), written);
        EXPECT_EQ(written, text);
    }
}

TEST_F(DisplayModesTest, PixelTableKeepsTheScrollPositionOfTheImage) {
    viewer.setFrame(monochrome(1200, 1000));
    viewer.setZoomLevel(2);
    viewer.setScrollPosition(VideoViewer::DisplayMode::Image, {201, 400});
    viewer.setDisplayMode(VideoViewer::DisplayMode::PixelValue);
    EXPECT_EQ(scrolled(), QPoint(101, 200));
    QWheelEvent event({}, {}, {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
    QApplication::sendEvent(area().viewport(), &event);
    EXPECT_EQ(scrolled(), QPoint(101, 212));
    moveMouse(*area().viewport(), {area().viewport()->width() - 3, 5});
    EXPECT_FALSE(cursor) << "a header";
    moveMouse(*area().viewport(), {area().viewport()->width() - 3, area().viewport()->height() - 3});
    ASSERT_TRUE(cursor);
    EXPECT_GT(cursor->x(), 101);
    EXPECT_GT(cursor->y(), 212);
    viewer.setDisplayMode(VideoViewer::DisplayMode::Image);
    EXPECT_EQ(scrolled(), QPoint(202, 424));
}

TEST_F(DisplayModesTest, PixelTableAppliesDisplayOptionsImmediately) {
    viewer.setDisplayMode(VideoViewer::DisplayMode::PixelValue);
    viewer.setFrame(monochrome(50, 50));
    QImage last = viewer.grab().toImage();
    const auto hasChanged = [&] {
        const QImage image = viewer.grab().toImage();
        return std::exchange(last, image) != image;
    };
    viewer.setPixelValueBase(16);
    EXPECT_TRUE(hasChanged());
    viewer.setPixelValueTextSize(2);
    EXPECT_TRUE(hasChanged());
    viewer.setImageUnderlay(true);
    EXPECT_TRUE(hasChanged());
}

TEST_F(DisplayModesTest, PixelTableShowsBayerValuesInTheirColors) {
    viewer.resize(600, 400);
    viewer.setPixelValueTextSize(2);
    viewer.setDisplayMode(VideoViewer::DisplayMode::PixelValue);
    viewer.setFrame(testFrame(VideoFormat::BayerBggr, 8, 100, 100, 100, Pixels(10000, 88)));
    viewer.setScrollPosition(VideoViewer::DisplayMode::PixelValue, {1, 3});
    // Find the colors in the first row of cells, from left to right.
    QWidget& table = *area().viewport();
    const QImage image = table.grab().toImage();
    QList<QColor> colors;
    moveMouse(table, {0, 0});
    int top = 0;
    while (!cursor)
        moveMouse(table, {table.width() - 2, ++top});
    for (int x = 0; x < image.width() && colors.size() < 3; ++x)
        for (int y = top + 2; y < top + 30; ++y)
            for (const QColor color : {Qt::red, Qt::green, Qt::cyan})
                if (image.pixelColor(x, y) == color && (colors.isEmpty() || colors.last() != color))
                    colors += color;
    EXPECT_THAT(colors, ElementsAre(Qt::red, Qt::green, Qt::red));
}

TEST_F(DisplayModesTest, WaterfallShowsTheFollowingFramesBelowTheCurrentOne) {
    viewer.resize(300, 400);
    viewer.setDisplayMode(VideoViewer::DisplayMode::Waterfall);
    /// Returns the gray levels from top to bottom, one for each frame.
    const auto strips = [&] {
        const QImage image = viewer.grab().toImage();
        QList<int> grays;
        for (int y = 0; y < image.height(); ++y)
            if (const int gray = qGray(image.pixel(150, y)); grays.isEmpty() || grays.last() != gray)
                grays += gray;
        return grays;
    };
    const auto show = [&](int number, std::uint64_t firstLine = 0) {
        const FrameHandle frame =
            testFrame(VideoFormat::Monochrome, 8, 300, 300, 120, Pixels(300 * 120, std::uint8_t(number)));
        frame->setFrameNumber(std::uint64_t(number));
        viewer.setFrame(frame, firstLine);
    };
    show(11);
    show(12);
    EXPECT_THAT(strips(), ElementsAre(12, 0)) << "live, the newest alone";
    for (const int number : {11, 10, 9, 8})
        show(number);
    EXPECT_THAT(strips(), ElementsAre(8, 9, 10, 11));
    viewer.setZoomLevel(2);
    EXPECT_THAT(strips(), ElementsAre(8, 9));
    viewer.setZoomLevel(1);
    show(7, 20);
    EXPECT_THAT(strips(), ElementsAre(7, 8, 9, 0));
    moveMouse(*area().viewport(), {5, 90});
    ASSERT_TRUE(cursor);
    EXPECT_EQ(*cursor, QPointF(5.5, 950.5));
    show(6);
    EXPECT_THAT(strips(), ElementsAre(6, 7, 8, 9));
    EXPECT_EQ(viewer.grab().toImage().pixel(5, 239), qRgb(7, 7, 7)) << "whole again";
    viewer.setFit(true);
    viewer.resize(600, 400);
    EXPECT_THAT(strips(), ElementsAre(6, 7));
}

TEST_F(DisplayModesTest, WaterfallScalesTheFirstFrameToItsWidth) {
    viewer.setFit(true);
    viewer.setDisplayMode(VideoViewer::DisplayMode::Waterfall);
    viewer.setFrame(monochrome(30, 10));
    EXPECT_EQ(viewer.grab().toImage().pixel(299, 99), qRgb(0x20, 0x20, 0x20));
    EXPECT_EQ(viewer.grab().toImage().pixel(299, 101), qRgb(0, 0, 0));
}

} // namespace
