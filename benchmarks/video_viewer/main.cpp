// Measures the cost of showing 1920 x 1080 at 60 frames per second. The reference is a widget that draws a
// ready image, which has the size of the view and the screen's own pixels. Qt can't do it faster than this.
// Also compares the cost of the other display modes with that of the picture.

#include "benchmarks/median.h"
#include "common/common_qt/video_viewer.h"
#include "common/data/video_data_type.h"

#include <QApplication>
#include <QPainter>
#include <QWindow>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <functional>
#include <vector>

using namespace Common;

namespace {

constexpr unsigned width = 1920, height = 1080;

// The baseline widget. It prepares its image when it is resized, so that painting is no more than
// drawing finished pixels.
class ReadyImage : public QWidget {
protected:
    void paintEvent(QPaintEvent*) override { QPainter(this).drawImage(0, 0, m_image); }
    void resizeEvent(QResizeEvent*) override {
        m_image = QImage(size(), QImage::Format_RGB32);
        // A new QImage has undefined content, so it is filled before the first paint.
        m_image.fill(Qt::darkCyan);
    }

private:
    QImage m_image;
};

// The two values differ when work is spread over threads: processor time adds up over all of them,
// while the GUI thread's time is what passes on the clock.
struct Cost {
    double cores;        ///< processor time of all threads, at 60 frames per second
    double milliseconds; ///< how long a frame keeps the GUI thread busy
};

// The window must have been shown, since it has no window handle before that. The loop waits until
// it is exposed, because Qt doesn't paint a window that isn't. showNext has to request a repaint,
// which processEvents then carries out on this thread.
Cost costOf(const QWidget& window, const std::function<void()>& showNext, int frames = 100) {
    while (!window.windowHandle()->isExposed())
        QApplication::processEvents();
    // One frame goes through before the clocks start, so that work done just for the first frame
    // isn't counted.
    showNext();
    QApplication::processEvents();
    const std::clock_t start = std::clock();
    const auto startTime = std::chrono::steady_clock::now();
    for (int i = 0; i < frames; ++i) {
        showNext();
        QApplication::processEvents();
    }
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - startTime;
    // For example, 0.5 s of processor time for 100 frames is 5 ms a frame, and 60 of these a
    // second keep 0.3 cores busy.
    return {double(std::clock() - start) / CLOCKS_PER_SEC / frames * 60, time.count() / frames};
}

// Creates a frame without row padding, so the stride is exactly the width times pixelBytes.
FrameHandle gradient(VideoFormat format, unsigned depth, unsigned pixelBytes) {
    const unsigned stride = width * pixelBytes;
    const BufferHandle buffer = Buffer::create(std::uint64_t(stride) * height);
    // The value rises by one every 8 rows, with a ripple of 0 to 6 along the bytes. The last row,
    // 1079, starts from 134, so the sum stays at 140 or below and fits a byte.
    for (std::uint64_t i = 0; i < buffer->getSize(); ++i)
        buffer->getData()[i] = std::uint8_t(i % 7 + i / stride / 8);
    return Frame::create(VideoDataType::create(depth, width, stride, height, format), buffer,
                         Timestamp::now(), 1);
}

/// The modes take turns, so that other activity on the computer affects all of them equally.
void compareModes(const char* name, const FrameHandle& frame) {
    using Mode = CommonQt::VideoViewer::DisplayMode;
    // Image must stay first, because the ratios divide by the cost at index 0. The limits are
    // printed beside the results and not enforced.
    static constexpr struct {
        Mode mode;
        const char* name;
        double limit;
    } modes[] = {{Mode::Image, "picture", 1},
                 {Mode::Histogram, "histogram", 2},
                 // Text is drawn on one processor, the picture on all of them.
                 {Mode::PixelValue, "pixel values, small", 2.5},
                 {Mode::Waterfall, "waterfall", 1.2}};
    constexpr int rounds = 15, framesPerRound = 20;
    std::uint64_t number = 0;
    CommonQt::VideoViewer viewer(nullptr, {}, false, Qt::black, false, 10, 0, true);
    viewer.resize(width, height);
    viewer.show();
    std::vector<double> costs[std::size(modes)], ratios[std::size(modes)];
    for (int round = 0; round < rounds; ++round)
        for (std::size_t i = 0; i < std::size(modes); ++i) {
            viewer.setDisplayMode(modes[i].mode);
            const auto showNext = [&] {
                // Wraps the same type and buffer in a new frame, so no picture data is copied. The
                // number keeps rising across modes and rounds, so no two frames share one.
                viewer.setFrame(Frame::create(frame->getDataType(), frame->getBuffer(), {}, ++number));
            };
            costs[i].push_back(costOf(viewer, showNext, framesPerRound).milliseconds);
            // Index 0 runs first in each round, so its last cost belongs to the same round as this
            // one. The ratio therefore compares neighbouring measurements, and the median is taken
            // over these ratios.
            ratios[i].push_back(costs[i].back() / costs[0].back());
        }
    for (std::size_t i = 0; i < std::size(modes); ++i)
        std::printf("%-18s %-20s %6.1f ms %6.2f  (at most %.1f)\n", name, modes[i].name, median(costs[i]),
                    median(ratios[i]), modes[i].limit);
}

} // namespace

int main(int argc, char** argv) {
    // QApplication picks its platform plugin when it is constructed, so the variable must be set
    // before that. Without a display, the offscreen plugin lets the benchmark run anyway.
    if (!qEnvironmentVariableIsSet("DISPLAY") && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);

    // The last argument is the number of bytes per pixel, which sets the stride. In 4:2:2, two
    // pixels share their colour samples, which makes two bytes per pixel although a sample has 8
    // bits.
    const struct {
        const char* name;
        FrameHandle frame;
    } sources[] = {
        {"Monochrome 8-bit", gradient(VideoFormat::Monochrome, 8, 1)},
        {"Monochrome 12-bit", gradient(VideoFormat::Monochrome, 12, 2)},
        {"BGR24", gradient(VideoFormat::Bgr24, 24, 3)},
        {"RGB32", gradient(VideoFormat::Rgb32, 32, 4)},
        {"YUV 4:2:2", gradient(VideoFormat::Yuv422, 8, 2)},
        {"Bayer 8-bit", gradient(VideoFormat::BayerRggb, 8, 1)},
    };
    // The view mostly has the size of the zoomed picture, such as 1920 * 0.75 = 1440. At zoom 1.5
    // the picture would be 2880 x 1620, so the view of 1920 x 1080 can't hold all of it.
    const struct {
        QSize size;
        double zoom;
    } views[] = {{{640, 360}, 1 / 3.0},
                 {{1440, 810}, 0.75},
                 {{1920, 1080}, 1},
                 {{1920, 1080}, 1.5},
                 {{3840, 2160}, 2}};

    std::printf("Milliseconds of the GUI thread for each frame, in a view of %u x %u, beside the picture\n",
                width, height);
    compareModes("RGB24", gradient(VideoFormat::Rgb24, 24, 3));
    compareModes("Monochrome 12-bit", gradient(VideoFormat::Monochrome, 12, 2));

    std::printf("\nProcessor cores at 60 frames a second, and milliseconds of the GUI thread for each frame\n"
                "%-18s %-13s %5s %15s %15s %15s %8s\n",
                "frames", "view", "zoom", "Ostrel", "smooth", "least", "ratio");
    for (const auto& [size, zoom] : views) {
        ReadyImage ready;
        ready.resize(size);
        ready.show();
        // The baseline depends only on the view size, so it is measured once and serves all
        // sources of this view.
        const Cost baseCost = costOf(ready, [&] { ready.update(); });
        for (const auto& [name, frame] : sources) {
            CommonQt::VideoViewer viewer(nullptr, {}, false, Qt::black, false, 10, 1, false);
            viewer.resize(size);
            viewer.setZoomLevel(zoom);
            viewer.show();
            const Cost ours = costOf(viewer, [&] { viewer.setFrame(frame); });
            // The same viewer is measured again, now with smoothing. The order matters: the plain
            // measurement has to come before this switch.
            viewer.setAntiAlias(true);
            const Cost smooth = costOf(viewer, [&] { viewer.setFrame(frame); });
            std::printf("%-18s %4d x %-6d %5.2f", name, size.width(), size.height(), zoom);
            for (const Cost& cost : {ours, smooth, baseCost})
                std::printf(" %5.2f %6.1f ms", cost.cores, cost.milliseconds);
            // The ratio uses the GUI thread's time without smoothing. The smooth cost appears only
            // in its own columns.
            std::printf(" %8.1f\n", ours.milliseconds / baseCost.milliseconds);
        }
    }
}
