#include "application/engine/cameras/earlier_frames.h"

#include "interfaces/compressed_frame.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

namespace {

std::uint64_t sizeOf(const CameraFrame::Handle& frame) {
    return frame->frame()->getBuffer()->getSize();
}

} // namespace

const EarlierFrames::Frames& EarlierFrames::neededBy(const CameraFrame::Handle& next) {
    const auto compressed = CompressedFrame::read(*next->frame());
    if (compressed && compressed->isOfSeries() && !compressed->isKeyFrame)
        return m_frames;
    if (!compressed || !compressed->isGradual())
        clear();
    for (; m_lastKeyFrame > 0; --m_lastKeyFrame) {
        m_bytes -= sizeOf(m_frames.front());
        m_frames.pop_front();
    }
    m_areWhole = true;
    return m_frames;
}

void EarlierFrames::add(const CameraFrame::Handle& frame) {
    // Some cameras send a key frame only when they are asked for their stream.
    constexpr std::uint64_t limit = 64 << 20;
    neededBy(frame);
    if (!m_areWhole || !CompressedFrame::isOfSeries(*frame->frame()))
        return;
    if (CompressedFrame::standsAlone(*frame->frame()))
        m_lastKeyFrame = m_frames.size();
    m_frames.push_back(frame->source() == CameraFrame::Earlier
                           ? frame
                           : boost::make_shared<const CameraFrame>(CameraFrame::Earlier, frame->frame(),
                                                                   frame->cameraKey()));
    m_bytes += sizeOf(frame);
    if (m_bytes > limit)
        breakOff();
}

void EarlierFrames::clear() {
    m_frames.clear();
    m_lastKeyFrame = 0;
    m_bytes = 0;
}

void EarlierFrames::breakOff() {
    clear();
    m_areWhole = false;
}

} // namespace Ostrel
