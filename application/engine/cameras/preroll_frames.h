#pragma once

#include "application/engine/cameras/camera_frame.h"

#include <cstdint>
#include <deque>

namespace Ostrel {

/// Keeps a camera's frames since the last key frame, marked as `CameraFrame::Preroll`. With H.264, a receiver
/// that starts, or continues after a pause, needs them to decode its first frame. Other codecs don't need
/// earlier frames. There is no lock.
///
/// Some cameras don't send complete key frames, but refresh the picture bit by bit. For these, the frames
/// since the previous key frame are kept, too, so that the next picture is complete.
class PrerollFrames {
public:
    using Frames = std::deque<CameraFrame::Handle>;

    /// Returns the earlier frames that are needed to decode `next`, and removes all others. `next` must be
    /// the frame after the last one that was added.
    const Frames& trimFor(const CameraFrame::Handle& next);
    /// Adds the frame, marked as `CameraFrame::Preroll`, if later frames may need it.
    void add(const CameraFrame::Handle& frame);
    /// Returns false after a gap until the next key frame, because the frames in between can't be decoded.
    bool canDecodeNextFrame() const { return m_canDecodeNextFrame; }
    /// Removes all frames. Call this after passing them on to the receiver, which then has everything it
    /// needs to decode the next frame.
    void clear();
    /// Removes all frames, because the next one is skipped or they take too much memory. Further frames are
    /// ignored until a key frame arrives.
    void discardUntilKeyFrame();
    /// The frames in the order in which they arrived, without gaps.
    const Frames& frames() const { return m_frames; }

private:
    Frames m_frames;
    /// Position of the last key frame in `m_frames`.
    std::size_t m_lastKeyFrame = 0;
    std::uint64_t m_bytes = 0;
    bool m_canDecodeNextFrame = true;
};

} // namespace Ostrel
