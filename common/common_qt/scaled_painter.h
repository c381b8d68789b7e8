#pragma once

#include <QImage>

class QPainter;

namespace CommonQt {

/// Draws large pictures at any scale, in a fraction of the time that `QPainter` takes. Only the visible part
/// is drawn, in horizontal bands on all processors, and then copied to the screen. This is for live video,
/// where drawing is most of the GUI thread's work.
class ScaledPainter {
public:
    /// Draws `image` at the painter's origin, using its transformation, which may only scale and move. The
    /// image must come from `frameToImage`. `view` is the visible part of the widget.
    void draw(QPainter& painter, const QImage& image, const QRect& view);

private:
    /// As large as the view, in physical pixels.
    QImage m_canvas;
};

} // namespace CommonQt
