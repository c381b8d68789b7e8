#pragma once

#include "common/common_qt/picture_viewer.h"

#include <vector>

namespace CommonQt {

/// Shows the frame and, below it, the frames that follow it in the recording, as strips of one tall picture.
/// Only frames that were shown before can appear, and only as many as fit. This is for stepping back through
/// the recording of a line-scan camera.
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

    /// Returns the existing strip for a frame, or a new one.
    Strip takeStrip(const Common::FrameHandle& frame, int firstRow);
    /// Returns the displayed frame with this number, or null.
    Common::FrameHandle shownFrame(std::uint64_t number) const;

    std::vector<Strip> m_strips; // from top to bottom
};

} // namespace CommonQt
