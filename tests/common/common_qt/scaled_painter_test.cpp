#include "common/common_qt/scaled_painter.h"

#include <gtest/gtest.h>

#include <QPainter>

#include <cstdlib>

using CommonQt::ScaledPainter;

namespace {

/// Returns an image in which red increases by one per column, and blue by one per row. Green is 0x40.
QImage gradient(QImage::Format format) {
    QImage image(200, 150, QImage::Format_RGB32);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            image.setPixel(x, y, qRgb(x, 0x40, y));
    return image.convertToFormat(format);
}

/// Draws an image into a white view of 300 x 200 pixels, using `ours` or, if it is null, Qt's painter.
QImage painted(const QImage& image, const QTransform& transform, bool smooth, ScaledPainter* ours) {
    QImage view(300, 200, QImage::Format_RGB32);
    view.fill(Qt::white);
    QPainter painter(&view);
    painter.setRenderHint(QPainter::SmoothPixmapTransform, smooth);
    painter.setTransform(transform);
    if (ours)
        ours->draw(painter, image, view.rect());
    else
        painter.drawImage(0, 0, image);
    return view;
}

/// Returns the largest difference between two pixels in a single color.
int difference(const QImage& a, const QImage& b) {
    int maxDifference = 0;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x)
            for (const int shift : {0, 8, 16})
                maxDifference = std::max(maxDifference, std::abs(int(a.pixel(x, y) >> shift & 0xFF) -
                                                                 int(b.pixel(x, y) >> shift & 0xFF)));
    return maxDifference;
}

TEST(ScaledPainter, DrawsTheSameAsQPainter) {
    const struct {
        double x, y, scale;
    } placements[] = {{0, 0, 1},      {50, 25, 1},     {30, 20, 0.5}, {70, 61, 0.33}, {-100, -80, 1.7},
                      {-900, -70, 7}, {-10, 150, 0.8}, {290, 10, 2},  {400, 0, 1}};
    ScaledPainter ours;
    for (const QImage::Format format : {QImage::Format_RGB888, QImage::Format_BGR888, QImage::Format_RGBX8888,
                                        QImage::Format_BGR30, QImage::Format_Grayscale8})
        for (const auto& [x, y, scale] : placements)
            for (const bool smooth : {false, true}) {
                const QTransform transform = QTransform::fromTranslate(x, y).scale(scale, scale);
                const QImage image = gradient(format);
                EXPECT_LE(difference(painted(image, transform, smooth, &ours),
                                     painted(image, transform, smooth, nullptr)),
                          1)
                    << "format " << format << " at " << x << ", " << y << " by " << scale << " smooth "
                    << smooth;
            }
}

} // namespace
