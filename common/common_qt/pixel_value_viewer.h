#pragma once

#include "common/common_qt/frame_view.h"
#include "common/common_qt/pixel_samples.h"
#include "common/common_qt/pixel_text.h"

#include <QAbstractScrollArea>

namespace CommonQt {

/// Shows the frame's original samples in a table with a cell for each pixel.
class VideoViewer::Impl::PixelValueViewer : public ScrollingView<QAbstractScrollArea> {
public:
    explicit PixelValueViewer(Impl& impl);

    /// Called when the viewer's number base, text size or underlay has changed.
    void updateLook();
    /// Returns the pixel in the first cell.
    QPoint firstPixel() const;
    void scrollToPixel(const QPoint& pixel);

protected:
    void showFrame() override;
    void releaseFrame() override { m_frame.reset(); }
    void onErrorChanged() override { viewport()->update(); }
    void emitPointAt(const QPointF& mouse) override;
    void clearPoint() override;
    void wheelEvent(QWheelEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void layOut();
    /// Column 0 and row 0 contain the headers.
    QRect cell(int column, int row) const;
    void drawHeaders(QPainter& painter, int columns, int rows) const;
    void drawValues(QPainter& painter, int columns, int rows);

    Common::FrameHandle m_frame; // unpacked
    PixelSamples m_samples{};
    PixelText m_text;

    // The table has as many cells as fit into the view. Headers don't count.
    int m_columns = 1, m_rows = 1;
    double m_headerWidth = 0, m_columnWidth = 1, m_rowHeight = 1;
    /// The cell under the mouse, starting at 0. Coordinates are -1 in the headers or if there is no cell.
    QPoint m_hovered{-1, -1};
    boost::optional<QPointF> m_emittedPoint;
};

} // namespace CommonQt
