#pragma once

#include <QImage>

class QPainter;

namespace CommonQt {

/// Draws large pictures at any scale, in a fraction of the time that `QPainter` takes. Only the visible part
/// is drawn, in horizontal bands on all processors, and then copied to the screen. This is for live video,
/// where drawing is most of the GUI thread's work.
class ScaledPainter {
public:
    /// At the painter's origin, under its transformation, which only scales and moves. The
    /// image is one of `frameToImage`; the view is what is seen of the painted widget.
    void draw(QPainter& painter, const QImage& image, const QRect& view);

private:
    /// As large as the view, in the screen's own pixels.
    QImage m_canvas;
};

} // namespace CommonQt
