/*
 * Counts the values in a frame and draws them as bar charts. showFrame stores the counts in
 * m_counts, updateCharts adds them up for the bars that fit into the current width, and paintEvent
 * and emitPointAt read the sums from m_charts. A resize only repeats the step from m_counts to
 * m_charts. They all take the layout from bars(), so that painting and mouse positions agree.
 */
#include "common/common_qt/histogram_viewer.h"

#include "common/common_qt/frame_to_image.h"
#include "common/data/video_data_type.h"
#include "common/video_processor/count_values.h"

#include <QPainter>

#include <algorithm>
#include <numeric>

namespace CommonQt {

using Common::VideoFormat;

namespace {

struct Samples {
    unsigned perPixel;
    unsigned bits;
};

Samples samplesOf(const Common::DataType& type) {
    const unsigned depth = getBitDepth(type);
    switch (getVideoFormat(type)) {
    case VideoFormat::Monochrome:
        if (depth >= 8 && depth <= 16 && depth % 2 == 0)
            return {1, depth};
        break;
    case VideoFormat::Rgb24:
    case VideoFormat::Bgr24:
        return {3, 8};
    case VideoFormat::Rgb32:
    case VideoFormat::Bgr32:
        return {4, 8};
    case VideoFormat::Rgb48:
    case VideoFormat::Bgr48:
        return {3, 16};
    default:
        break;
    }
    raiseNotSupported(type);
}

bool isBlueFirst(VideoFormat format) {
    return format == VideoFormat::Bgr24 || format == VideoFormat::Bgr32 || format == VideoFormat::Bgr48;
}

} // namespace

VideoViewer::Impl::HistogramViewer::HistogramViewer(Impl& impl) : FrameView(impl) {
    setFont(QFont(font().family(), 12)); // for errors
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    setAttribute(Qt::WA_OpaquePaintEvent);
}

void VideoViewer::Impl::HistogramViewer::showFrame() {
    const Common::FrameHandle frame = plainFrame(m_impl.frame);
    const Samples samples = samplesOf(*frame->getDataType());
    m_counts = Common::VideoProcessor::countValues(frame, samples.perPixel, samples.bits);
    m_bits = samples.bits;
    m_chartCount = int(samples.perPixel);
    m_isBlueFirst = isBlueFirst(getVideoFormat(frame->getDataType()));
    updateCharts();
}

void VideoViewer::Impl::HistogramViewer::releaseFrame() {
    m_counts.clear();
    m_charts.clear();
}

// With a width of 1920 and three charts, each chart has 640 pixels. 8-bit values get 256 bars of 2
// pixels, which leaves 128 pixels empty, and 12-bit values share 640 bars of 1 pixel.
VideoViewer::Impl::HistogramViewer::Bars VideoViewer::Impl::HistogramViewer::bars() const {
    // The lower limit of 1 avoids a division by zero before the first frame.
    const int values = 1 << m_bits, chartWidth = width() / std::max(m_chartCount, 1);
    if (values < chartWidth)
        return {values, chartWidth / values, chartWidth};
    return {chartWidth, 1, chartWidth};
}

void VideoViewer::Impl::HistogramViewer::updateCharts() {
    const int barCount = bars().count;
    // There are 2^m_bits counts for each color, so 768 counts at 8 bits mean three colors.
    const std::size_t colors = m_counts.size() >> m_bits;
    m_charts.assign(colors, std::vector<std::uint32_t>(std::size_t(barCount)));
    for (std::size_t chart = 0; chart < colors; ++chart) {
        // Charts run from red to blue. If blue comes first in memory, chart 0 reads color 2, which
        // starts at offset 512 for 8 bits.
        const std::uint32_t* counts =
            m_counts.data() + ((m_isBlueFirst ? colors - 1 - chart : chart) << m_bits);
        // A bar ends where the next one begins, so no value is skipped or counted twice. With 4096
        // values and 640 bars, bar 0 adds up the values 0 to 5 and bar 2 the values 12 to 18.
        for (int bar = 0; bar < barCount; ++bar)
            m_charts[chart][bar] =
                std::accumulate(counts + level(bar, barCount), counts + level(bar + 1, barCount), 0u);
    }
    update();
}

void VideoViewer::Impl::HistogramViewer::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    if (!error().isEmpty()) {
        painter.setPen(Qt::white);
        painter.drawText(rect(), Qt::AlignCenter | Qt::TextWordWrap, error());
        return;
    }
    const Bars bars = this->bars();
    painter.setPen(Qt::NoPen);
    std::vector<QRect> drawn;
    for (std::size_t chart = 0; chart < m_charts.size(); ++chart) {
        const std::vector<std::uint32_t>& counts = m_charts[chart];
        // Each chart is scaled to its own highest bar, so heights can't be compared between
        // colors.
        const qint64 highest = counts.empty() ? 0 : *std::ranges::max_element(counts);
        drawn.clear();
        int x = int(chart) * bars.chartWidth;
        for (const std::uint32_t count : counts) {
            // If `count` isn't 0, `highest` isn't either, so the division is valid. The product
            // needs 64 bits: 1080 * 4,000,000 exceeds the 32-bit range.
            if (const int barHeight = count ? int(height() * qint64(count) / highest) : 0)
                drawn.emplace_back(x, height() - barHeight, bars.width, barHeight);
            x += bars.width;
        }
        // Draw blue values in cyan, because blue is hard to see on black.
        static constexpr Qt::GlobalColor colors[] = {Qt::red, Qt::green, Qt::cyan};
        painter.setBrush(QColor(m_charts.size() == 1 ? Qt::white : colors[chart]));
        painter.drawRects(drawn.data(), int(drawn.size()));
    }
}

void VideoViewer::Impl::HistogramViewer::resizeEvent(QResizeEvent* event) {
    FrameView::resizeEvent(event);
    updateCharts();
    updatePoint();
}

void VideoViewer::Impl::HistogramViewer::emitPointAt(const QPointF& mouse) {
    const Bars bars = this->bars();
    const int x = int(mouse.x());
    boost::optional<QPoint> point;
    if (x >= 0 && bars.chartWidth > 0) {
        const auto chart = std::size_t(x / bars.chartWidth);
        // With charts of 640 pixels and bars of 2 pixels, x = 700 is in chart 1 at bar 30.
        const int bar = x % bars.chartWidth / bars.width;
        // Leaves out the empty space to the right of the bars and of the charts.
        if (chart < m_charts.size() && bar < bars.count)
            point = QPoint(level(bar, bars.count), int(m_charts[chart][bar]));
    }
    emit m_impl.owner->sigNewHistogramPoint(point);
}

void VideoViewer::Impl::HistogramViewer::clearPoint() {
    emit m_impl.owner->sigNewHistogramPoint(boost::none);
}

} // namespace CommonQt
