#pragma once

#include "common/common_qt/frame_view.h"

#include <vector>

namespace CommonQt {

/// How often each value occurs in the frame: a chart for each colour, side by side.
class VideoViewer::Impl::HistogramViewer : public FrameView<QWidget> {
public:
    explicit HistogramViewer(Impl& impl);

protected:
    void showFrame() override;
    void releaseFrame() override;
    void onErrorChanged() override { update(); }
    void clearPoint() override;
    void emitPointAt(const QPointF& mouse) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    /// Several values share a bar when there is no room for all.
    struct Bars {
        int count = 0;
        int width = 1;
        int chartWidth = 0;
    };
    Bars bars() const;
    /// The lowest value in the bar.
    int level(int bar, int barCount) const { return int((qint64(bar) << m_bits) / barCount); }
    /// Adds the values up to bars.
    void updateCharts();

    unsigned m_bits = 0;
    /// Room for them; the fourth of a pixel of four samples stays empty.
    int m_chartCount = 0;
    /// Of each value, for each colour as it lies in memory.
    std::vector<std::uint32_t> m_counts;
    /// Of each bar, for each chart from the left.
    std::vector<std::vector<std::uint32_t>> m_charts;
    bool m_isBlueFirst = false;
};

} // namespace CommonQt
