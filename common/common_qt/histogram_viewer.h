#pragma once

#include "common/common_qt/frame_view.h"

#include <vector>

namespace CommonQt {

/// Shows how often each value occurs in the frame. There is a chart for each color, side by side.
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
    /// If there isn't enough space for all values, several of them share a bar.
    struct Bars {
        int count = 0;
        int width = 1;
        int chartWidth = 0;
    };
    Bars bars() const;
    /// Returns the lowest value that a bar stands for.
    int level(int bar, int barCount) const { return int((qint64(bar) << m_bits) / barCount); }
    /// Adds up the counts of the values that share a bar.
    void updateCharts();

    unsigned m_bits = 0;
    /// Number of charts for which there is space. If pixels have four samples, the space for the fourth stays
    /// empty.
    int m_chartCount = 0;
    /// Count of each value, for each color in the order in memory.
    std::vector<std::uint32_t> m_counts;
    /// Count of each bar, for each chart from left to right.
    std::vector<std::vector<std::uint32_t>> m_charts;
    bool m_isBlueFirst = false;
};

} // namespace CommonQt
