#pragma once

#include "common/common_qt/picture_viewer.h"

#include <vector>

namespace CommonQt {

/// The frame and, below it, those that follow it in the recording, as strips of one tall picture:
/// as many as fit, of those that were shown before. For stepping back through the recording of a
/// line-scan camera.
class VideoViewer::Impl::WaterfallViewer : public PictureViewer {
public:
    explicit WaterfallViewer(Impl& impl);

    void updateScrollBars() override;

protected:
    void showFrame() override;
    void releaseFrame() override;
    void scalePictures() override;
    void emitPointAt(const QPointF& mouse) override;

private:
    struct Strip {
        Common::FrameHandle frame;
        int firstRow = 0;
        std::unique_ptr<CustomFrameItem> picture;
    };

    /// The one that is there, or a new one.
    Strip takeStrip(const Common::FrameHandle& frame, int firstRow);
    /// Of those shown, the one of this number; null: none.
    Common::FrameHandle shownFrame(std::uint64_t number) const;

    std::vector<Strip> m_strips; // from the top
};

} // namespace CommonQt
