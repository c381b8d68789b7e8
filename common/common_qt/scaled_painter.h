#pragma once

#include <QImage>

class QPainter;

namespace CommonQt {

/// Draws large pictures enlarged or reduced, in a fraction of the time that `QPainter` takes:
/// only what is seen, on all processors, and then copies it to the screen. For live video,
/// where that is the most work that the GUI thread has.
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
