/*
 * Draws a frame as a table of numbers with a header row and a header column. `showFrame` stores
 * the frame and its sample layout, `layOut` derives the size of the cells and the range of the
 * scroll bars, and painting and mouse handling both use these results. So whatever changes the
 * frame, the font or the size must run `layOut` again. The scroll bars count pixels of the frame,
 * and their values are the first visible column and row.
 */
#include "common/common_qt/pixel_value_viewer.h"

#include "common/common_qt/frame_to_image.h"
#include "common/data/video_data_type.h"
#include "common/video_processor/bayer_order.h"
#include "common/video_processor/pixel_rows.h"

#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

#include <algorithm>
#include <utility>

namespace CommonQt {

using Common::VideoFormat;

namespace {

constexpr int margin = 8; // of a cell: the sum of both sides

// Sizes 0, 1 and 2 select 8, 12 and 24 points. Others leave the font as it is.
QFont fontOfSize(QFont font, int textSize) {
    static constexpr int points[] = {8, 12, 24};
    if (textSize >= 0 && textSize < int(std::size(points)))
        font.setPointSize(points[textSize]);
    return font;
}

QFont bold(QFont font) {
    font.setBold(true);
    return font;
}

} // namespace

VideoViewer::Impl::PixelValueViewer::PixelValueViewer(Impl& impl)
    : ScrollingView(impl), m_text(fontOfSize(font(), impl.pixelValueTextSize)) {
    setFont(fontOfSize(font(), impl.pixelValueTextSize));
    setFrameStyle(0);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    // Tells Qt not to clear the background, which `paintEvent` fills completely itself.
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
}

void VideoViewer::Impl::PixelValueViewer::updateLook() {
    setFont(fontOfSize(font(), m_impl.pixelValueTextSize));
    // Holds the glyphs and widths of the old font, so it must be replaced before `layOut` measures
    // with it.
    m_text = PixelText(font());
    layOut();
}

QPoint VideoViewer::Impl::PixelValueViewer::firstPixel() const {
    return {horizontalScrollBar()->value(), verticalScrollBar()->value()};
}

void VideoViewer::Impl::PixelValueViewer::scrollToPixel(const QPoint& pixel) {
    horizontalScrollBar()->setValue(pixel.x());
    verticalScrollBar()->setValue(pixel.y());
}

void VideoViewer::Impl::PixelValueViewer::showFrame() {
    const Common::FrameHandle frame = plainFrame(m_impl.frame);
    m_samples = pixelSamples(*frame->getDataType());
    // The rows aren't needed yet. The call is here for its check, so that a short frame is refused
    // before it is stored for painting.
    Common::VideoProcessor::pixelRows(frame, m_samples.pixelBytes()); // throws if the frame is too short
    m_frame = frame;
    layOut();
}

void VideoViewer::Impl::PixelValueViewer::layOut() {
    if (!m_frame)
        return;
    const int width = int(getWidth(m_frame->getDataType())), height = int(getHeight(m_frame->getDataType()));
    const unsigned base = unsigned(m_impl.pixelValueBase);
    // Each sample has its digits and a comma, except that the last has no comma. Three samples of
    // 8 bits in base 10 take 3 * 4 - 1 = 11 characters, as in "255,255,255".
    const int characters = int(m_samples.count * (m_samples.digits(base) + 1) - 1);
    const int headerDigitWidth = QFontMetrics(bold(font())).horizontalAdvance('0');
    const auto headerWidth = [&](int last) { return int(digitCount(last, 10)) * headerDigitWidth + margin; };

    const QSize size = viewport()->size();
    m_headerWidth = headerWidth(height);
    const int columnWidth = std::max(headerWidth(width), characters * m_text.digitWidth() + margin);
    // As many whole columns as fit, but at least one. The space left over is then spread over
    // them: 1000 pixels with a header of 40 and columns of 100 give 9 columns, each about 106.7
    // wide.
    m_columns = std::max(1, int(size.width() - m_headerWidth) / columnWidth);
    // One row less, because the header takes the height of a row.
    m_rows = std::max(1, size.height() / (m_text.lineHeight() + margin) - 1);
    m_columnWidth = std::max(1.0, (size.width() - m_headerWidth) / m_columns);
    m_rowHeight = std::max(1.0, double(size.height()) / (m_rows + 1));

    horizontalScrollBar()->setPageStep(m_columns);
    // Ends where the last column of the frame is the last one in view: with 1920 columns and 9
    // visible, at 1911. A frame that fits completely can't be scrolled.
    horizontalScrollBar()->setRange(0, std::max(0, width - m_columns));
    verticalScrollBar()->setPageStep(m_rows);
    verticalScrollBar()->setRange(0, std::max(0, height - m_rows));
    viewport()->update();
    updatePoint();
}

// Column 0 and row 0 are the headers. Both edges come from the same rounded formula, so neighbors
// leave no gaps: with a header of 40 and columns of 106.7, the first ends at 145 and the second
// starts at 146. The subtraction is needed because `QRect` includes its bottom right corner.
QRect VideoViewer::Impl::PixelValueViewer::cell(int column, int row) const {
    const auto left = [this](int of) { return of ? int(m_headerWidth + (of - 1) * m_columnWidth) : 0; };
    return {QPoint(left(column), int(row * m_rowHeight)),
            QPoint(left(column + 1), int((row + 1) * m_rowHeight)) - QPoint(1, 1)};
}

void VideoViewer::Impl::PixelValueViewer::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    painter.fillRect(viewport()->rect(), Qt::black);
    if (!error().isEmpty()) {
        painter.setFont(QFont(font().family(), 12));
        painter.setPen(Qt::white);
        painter.drawText(viewport()->rect(), Qt::AlignCenter | Qt::TextWordWrap, error());
        return;
    }
    if (!m_frame)
        return;
    // A small frame can have fewer columns than the view has room for.
    const int columns = std::min(int(getWidth(m_frame->getDataType())), m_columns);
    const int rows = std::min(int(getHeight(m_frame->getDataType())), m_rows);
    drawHeaders(painter, columns, rows);
    drawValues(painter, columns, rows);

    // The corner of the first cell outside the table is where the lines end. They are drawn last,
    // because the cells would cover them.
    const QPoint end = cell(columns + 1, rows + 1).topLeft();
    for (int row = 0; row <= rows + 1; ++row)
        painter.fillRect(0, cell(0, row).y(), end.x(), 1, Qt::white);
    for (int column = 0; column <= columns + 1; ++column)
        painter.fillRect(cell(column, 0).x(), 0, 1, end.y(), Qt::white);
}

void VideoViewer::Impl::PixelValueViewer::drawHeaders(QPainter& painter, int columns, int rows) const {
    painter.setPen(Qt::black);
    painter.setFont(bold(font()));
    const auto drawHeader = [&](const QRect& cell, int number, bool isHovered) {
        painter.fillRect(cell, isHovered ? Qt::darkGray : Qt::lightGray);
        painter.drawText(cell, Qt::AlignCenter, QString::number(number));
    };
    const QPoint first = firstPixel();
    // Headers count the frame's pixels from 1, while `m_hovered` counts visible cells from 0.
    for (int column = 0; column < columns; ++column)
        drawHeader(cell(column + 1, 0), first.x() + column + 1, column == m_hovered.x());
    for (int row = 0; row < rows; ++row)
        drawHeader(cell(0, row + 1), first.y() + row + 1, row == m_hovered.y());
}

void VideoViewer::Impl::PixelValueViewer::drawValues(QPainter& painter, int columns, int rows) {
    const VideoFormat format = getVideoFormat(m_frame->getDataType());
    const bool hasUnderlay = m_impl.imageUnderlay && format == VideoFormat::Monochrome;
    const unsigned bits = m_samples.bits, pixelBytes = m_samples.pixelBytes();
    const auto pixels = Common::VideoProcessor::pixelRows(m_frame, pixelBytes);
    const QPoint first = firstPixel();
    const unsigned base = unsigned(m_impl.pixelValueBase), digits = m_samples.digits(base);
    std::string text;
    // Writes every `step`-th cell in both directions. Step 1 covers all cells, and step 2 covers
    // one of the four positions in each block of 2 x 2. The background is painted at once, but the
    // text is only collected, so it ends up on top.
    const auto writeCells = [&](unsigned startColumn, unsigned startRow, unsigned step) {
        for (int row = int(startRow); row < rows; row += int(step))
            for (int column = int(startColumn); column < columns; column += int(step)) {
                const std::uint8_t* pixel =
                    pixels.row(std::size_t(first.y() + row)) + std::size_t(first.x() + column) * pixelBytes;
                const QRect cellRect = cell(column + 1, row + 1);
                if (hasUnderlay) {
                    const std::uint64_t value = m_samples.read(pixel, 0);
                    // Brings the sample to 8 bits: with 12 bits, 4095 >> 4 is 255, and with 4
                    // bits, 15 << 4 is 240.
                    const int gray = int((bits >= 8 ? value >> (bits - 8) : value << (8 - bits)) & 0xFF);
                    painter.fillRect(cellRect, QColor(gray, gray, gray));
                }
                m_samples.write(pixel, base, digits, text);
                m_text.add(text, cellRect);
            }
    };
    if (!isBayerFormat(format)) {
        writeCells(0, 0, 1);
        painter.setPen(hasUnderlay ? Qt::red : Qt::white);
        m_text.draw(painter);
        return;
    }
    // Draw each value in the color of the filter in front of its pixel.
    const auto red =
        Common::VideoProcessor::redSample(format).afterCropping(unsigned(first.x()), unsigned(first.y()));
    // Drawing also empties the collected text, so each color must be drawn before cells of the
    // next are added.
    const auto draw = [&](Qt::GlobalColor color) {
        painter.setPen(color);
        m_text.draw(painter);
    };
    // The position of red is relative to the first visible pixel, so scrolling by one column moves
    // it to the other column of the block.
    writeCells(red.column, red.row, 2);
    draw(Qt::red);
    // Green has two positions in each block, beside red and below or above it. Both are collected
    // for one draw.
    writeCells(1 - red.column, red.row, 2);
    writeCells(red.column, 1 - red.row, 2);
    draw(Qt::green);
    // Blue is diagonal to red.
    writeCells(1 - red.column, 1 - red.row, 2);
    draw(Qt::cyan);
}

void VideoViewer::Impl::PixelValueViewer::resizeEvent(QResizeEvent* event) {
    ScrollingView::resizeEvent(event);
    layOut();
}

void VideoViewer::Impl::PixelValueViewer::wheelEvent(QWheelEvent* event) {
    // A usual wheel step is 120, which scrolls by 12 rows. Turning the wheel forward goes up.
    verticalScrollBar()->setValue(verticalScrollBar()->value() - event->angleDelta().y() / 10);
}

void VideoViewer::Impl::PixelValueViewer::emitPointAt(const QPointF& mouse) {
    const double x = mouse.x() - m_headerWidth, y = mouse.y() - m_rowHeight;
    // Positions in a header become -1 explicitly, because the conversion to `int` rounds towards
    // zero and would turn -0.5 into the first cell.
    const QPoint hovered(x < 0 ? -1 : int(x / m_columnWidth), y < 0 ? -1 : int(y / m_rowHeight));
    // Only update when the cell changes, because this draws the entire table.
    if (hovered != std::exchange(m_hovered, hovered))
        viewport()->update();
    // Compared separately from the cell, because after scrolling the same cell shows another
    // pixel. It stays empty over the headers.
    boost::optional<QPointF> point;
    if (m_frame && m_hovered.x() >= 0 && m_hovered.y() >= 0)
        point = firstPixel() + m_hovered;
    if (point != m_emittedPoint)
        emit m_impl.owner->sigNewCursorPoint(m_emittedPoint = point);
}

void VideoViewer::Impl::PixelValueViewer::clearPoint() {
    m_hovered = {-1, -1};
    // Forgets the last point, so that it is emitted again if the mouse returns to the same pixel.
    m_emittedPoint = boost::none;
    ScrollingView::clearPoint();
    viewport()->update();
}

} // namespace CommonQt
