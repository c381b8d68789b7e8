#pragma once

#include "application/engine/cameras/camera_frame.h"

#include <cstdint>
#include <deque>

namespace Ostrel {

/// One camera's frames since the last key frame, for whoever begins or goes on with it: a picture of H.264
/// needs those before it. They are marked as `CameraFrame::Preroll`. Of cameras that renew their pictures
/// bit by bit it has those of one round more, so that the next picture is whole.
///
/// Others than H.264 need none. It has no lock.
class PrerollFrames {
public:
    using Frames = std::deque<CameraFrame::Handle>;

    /// What this frame, the next one, needs of those before it.
    const Frames& trimFor(const CameraFrame::Handle& next);
    /// Adds the frame, marked as `CameraFrame::Preroll`, if later frames may need it.
    void add(const CameraFrame::Handle& frame);
    /// False after a gap, up to the next key frame: the next frame can't be shown.
    bool canDecodeNextFrame() const { return m_canDecodeNextFrame; }
    /// The next frame finds those that it needs elsewhere: all of them have been taken.
    void clear();
    /// There is a gap behind them.
    void discardUntilKeyFrame();
    /// Without gaps in the order in which they came.
    const Frames& frames() const { return m_frames; }

private:
    Frames m_frames;
    /// The place of the last key frame.
    std::size_t m_lastKeyFrame = 0;
    std::uint64_t m_bytes = 0;
    bool m_canDecodeNextFrame = true;
};

} // namespace Ostrel
