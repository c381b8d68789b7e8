/*
 * Draws an image into a canvas of physical pixels and then copies the visible part to the widget.
 * draw works out the transformation and the visible rectangle, and the painter's smoothing hint
 * decides between drawSmooth and drawNearest. Both split the rectangle into bands that are drawn
 * in parallel, so a band may write only its own rows and must not rely on those of another band.
 * The canvas is kept between calls and isn't cleared, so pixels outside the visible rectangle can
 * be left from an earlier frame and aren't copied.
 */
#include "common/common_qt/scaled_painter.h"

#include "common/video_processor/color_rows.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/worker_pool.h"

#include <QPainter>
#include <QtEndian>

#include <algorithm>
#include <cstring>
#include <vector>

namespace CommonQt {

namespace {

/// Converts the pixels at `offsets` in a row of the image to the screen's format.
using SampleRow = void (*)(const uchar* row, const std::vector<int>& offsets, QRgb* out);

// The conversion is a template argument, so the compiler can inline it into the loop instead of
// calling it through a pointer for each pixel.
template <QRgb (*colorOf)(const uchar* pixel)>
void sampleRow(const uchar* row, const std::vector<int>& offsets, QRgb* out) {
#pragma GCC unroll 8
    for (const int offset : offsets)
        *out++ = colorOf(row + offset);
}

QRgb gray8(const uchar* pixel) {
    return qRgb(*pixel, *pixel, *pixel);
}
QRgb redFirst(const uchar* pixel) {
    return qRgb(pixel[0], pixel[1], pixel[2]);
}
QRgb blueFirst(const uchar* pixel) {
    return qRgb(pixel[2], pixel[1], pixel[0]);
}
QRgb redLowest30(const uchar* pixel) {
    quint32 value;
    std::memcpy(&value, pixel, sizeof value);
    // Each color has 10 bits, starting with red at bit 0, green at bit 10 and blue at bit 20.
    // Skipping two more bits keeps the upper 8: a red value of 1023 becomes 255.
    return qRgb(value >> 2 & 0xFF, value >> 12 & 0xFF, value >> 22 & 0xFF);
}

/// Converts a pixel in one step, but also reads the byte after it.
QRgb blueFirstOfMore(const uchar* pixel) {
    // In little-endian order, blue ends up in the lowest byte, as QRgb needs it. The foreign
    // fourth byte lands in alpha, where the OR overwrites it.
    return qFromLittleEndian<QRgb>(pixel) | 0xFF000000;
}

SampleRow samplerFor(QImage::Format format, bool isLastRow) {
    switch (format) {
    case QImage::Format_Grayscale8:
        return sampleRow<gray8>;
    case QImage::Format_RGB888:
    case QImage::Format_RGBX8888:
        return sampleRow<redFirst>;
    case QImage::Format_BGR888:
        // After the last row, there may be no further byte.
        return isLastRow ? sampleRow<blueFirst> : sampleRow<blueFirstOfMore>;
    case QImage::Format_BGR30:
        return sampleRow<redLowest30>;
    default:
        Q_UNREACHABLE();
    }
}

/// Returns for each pixel of the canvas which pixel of the image it shows, along one axis. The results are
/// multiplied by `step`.
std::vector<int> nearestPixels(int first, int count, double origin, double scale, int size, int step) {
    // Adding 0.5 samples at the center of the canvas pixel. With first and origin 0, scale 2 and
    // step 3, pixel 3 gives 3.5 / 2 = 1.75, so image pixel 1 and result 3. The clamp keeps pixels
    // at the border inside the image when the visible area was rounded outward.
    std::vector<int> pixels(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i)
        pixels[i] = std::clamp(static_cast<int>((first + i + 0.5 - origin) / scale), 0, size - 1) * step;
    return pixels;
}

/// Calls `work(top, bottom)` for horizontal bands of the visible area, in parallel. `cost` is the work for
/// one pixel, expressed as a number of bytes to copy.
template <typename Work>
void inBands(const QRect& seen, std::size_t cost, const Work& work) {
    const unsigned bands = Common::VideoProcessor::bandCount(seen.height(), cost * seen.width());
    Common::VideoProcessor::workerPool.run(bands, [&](unsigned band) {
        // Neighboring bands share a border, so they leave no gap and don't overlap: 10 rows in 3
        // bands start at 0, 3 and 6, and the last one ends at 10. The 64-bit product can't
        // overflow.
        const auto border = [&](unsigned number) { return int(seen.height() * qint64(number) / bands); };
        work(border(band), border(band + 1));
    });
}

void drawNearest(QImage& canvas, const QRect& seen, const QImage& image, const QTransform& transform) {
    // These are byte offsets, while the rows below are plain row numbers. The offsets never
    // decrease, so at scale 1 the distance from first to last shows whether the pixels are
    // contiguous: 100 columns must span 297 bytes. A column repeated by the clamp makes the span
    // shorter and rules out the fast path.
    const std::vector<int> columns = nearestPixels(seen.x(), seen.width(), transform.dx(), transform.m11(),
                                                   image.width(), image.depth() / 8);
    const std::vector<int> rows =
        nearestPixels(seen.y(), seen.height(), transform.dy(), transform.m22(), image.height(), 1);
    // The most common case.
    const bool isPlainBgr = image.format() == QImage::Format_BGR888 && transform.m11() == 1 &&
                            columns.back() - columns.front() == 3 * (seen.width() - 1);
    // Fetched once before the bands start, because the non-const scanLine can detach the image's
    // data.
    auto* const first = reinterpret_cast<QRgb*>(canvas.scanLine(seen.y())) + seen.x();
    const std::size_t stride = canvas.bytesPerLine() / sizeof(QRgb);
    inBands(seen, 8, [&](int top, int bottom) {
        for (int row = top; row < bottom; ++row) {
            QRgb* const out = first + row * stride;
            // When zoomed in, several canvas rows show the same image row, so the finished row
            // above is copied. The first row of a band can't do this, because the row above
            // belongs to another band and may not be ready.
            if (row > top && rows[row] == rows[row - 1])
                std::copy_n(out - stride, columns.size(), out);
            else if (isPlainBgr)
                Common::VideoProcessor::addFourthByte(image.constScanLine(rows[row]) + columns.front(),
                                                      reinterpret_cast<uchar*>(out), columns.size());
            else
                samplerFor(image.format(), rows[row] == image.height() - 1)(image.constScanLine(rows[row]),
                                                                            columns, out);
        }
    });
}

void drawSmooth(QImage& canvas, const QRect& seen, const QImage& image, const QTransform& transform) {
    uchar* const first = canvas.scanLine(seen.y());
    const int stride = canvas.bytesPerLine();
    inBands(seen, 128, [&](int top, int bottom) {
        // This image doesn't own memory but writes straight into the canvas. Each band needs its
        // own, because a paint device can't have two painters at a time.
        QImage band(first + top * qsizetype(stride), canvas.width(), bottom - top, stride, canvas.format());
        QPainter painter(&band);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        // The translation is applied after the scaling, in canvas pixels, so that row 0 of the
        // band shows row seen.y() + top of the canvas.
        painter.setTransform(transform * QTransform::fromTranslate(0, -seen.y() - top));
        painter.drawImage(0, 0, image);
    });
}

} // namespace

void ScaledPainter::draw(QPainter& painter, const QImage& image, const QRect& view) {
    // Calculate in physical pixels, which may be smaller than Qt's.
    const double ratio = painter.device()->devicePixelRatioF();
    // At a ratio of 1.5, a view of 100 x 50 gets a canvas of 150 x 75, and the image is scaled by
    // another 1.5 to match. Only the size of the view counts, not its position.
    const QTransform transform = painter.worldTransform() * QTransform::fromScale(ratio, ratio);
    const QRect canvasArea(QPoint(), view.size() * ratio);
    const QRect seen = transform.mapRect(QRectF(image.rect())).toRect() & canvasArea;
    if (seen.isEmpty())
        return;
    if (m_canvas.size() != canvasArea.size())
        m_canvas = QImage(canvasArea.size(), QImage::Format_RGB32);
    (painter.testRenderHint(QPainter::SmoothPixmapTransform) ? drawSmooth : drawNearest)(m_canvas, seen,
                                                                                         image, transform);
    // The canvas already contains the scaled picture, so the painter's transformation must not be
    // applied again. Dividing by the ratio puts each canvas pixel on one physical pixel, which
    // needs no smoothing.
    painter.save();
    painter.resetTransform();
    painter.setRenderHint(QPainter::SmoothPixmapTransform, false);
    painter.drawImage(QRectF(QPointF(seen.topLeft()) / ratio, QSizeF(seen.size()) / ratio), m_canvas, seen);
    painter.restore();
}

} // namespace CommonQt
