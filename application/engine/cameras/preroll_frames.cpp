/*
 * Collects the compressed frames that a decoder needs before it can continue with the next one,
 * and starts over at key frames, after gaps and when a size limit is exceeded.
 */
#include "application/engine/cameras/preroll_frames.h"

#include "interfaces/compressed_frame.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

namespace {

std::uint64_t sizeOf(const CameraFrame::Handle& frame) {
    return frame->frame()->getBuffer()->getSize();
}

} // namespace

const PrerollFrames::Frames& PrerollFrames::trimFor(const CameraFrame::Handle& next) {
    const auto compressed = CompressedFrame::read(*next->frame());
    if (compressed && compressed->usesInterFrameCompression() && !compressed->isKeyFrame)
        return m_frames;
    if (!compressed || !compressed->startsGradualRefresh())
        clear();
    // A gradual refresh needs the frames since the previous key frame. With 50 frames and that key
    // frame at position 30, the first 30 are removed and 20 remain. `m_lastKeyFrame` is then 0, so
    // the second call, from `add`, removes nothing more.
    for (; m_lastKeyFrame > 0; --m_lastKeyFrame) {
        m_bytes -= sizeOf(m_frames.front());
        m_frames.pop_front();
    }
    m_canDecodeNextFrame = true;
    return m_frames;
}

void PrerollFrames::add(const CameraFrame::Handle& frame) {
    // In bytes. Without a limit, the frames could fill the memory, because some cameras send a key frame only
    // when their stream is set up.
    constexpr std::uint64_t limit = 64 << 20;
    trimFor(frame);
    if (!m_canDecodeNextFrame || !CompressedFrame::usesInterFrameCompression(*frame->frame()))
        return;
    // The size before the insertion is the position that this frame gets.
    if (CompressedFrame::isIndependentlyDecodable(*frame->frame()))
        m_lastKeyFrame = m_frames.size();
    m_frames.push_back(frame->source() == CameraFrame::Preroll
                           ? frame
                           : boost::make_shared<const CameraFrame>(CameraFrame::Preroll, frame->frame(),
                                                                   frame->cameraKey()));
    m_bytes += sizeOf(frame);
    // This also drops the frame just added, since it's useless without the earlier ones.
    if (m_bytes > limit)
        discardUntilKeyFrame();
}

void PrerollFrames::clear() {
    m_frames.clear();
    m_lastKeyFrame = 0;
    m_bytes = 0;
}

void PrerollFrames::discardUntilKeyFrame() {
    clear();
    m_canDecodeNextFrame = false;
}

} // namespace Ostrel
