#include "application/cameras/picture_decoder.h"

#include "interfaces/compressed_frame.h"

#include <boost/make_shared.hpp>

#include <QThread>

#include <utility>

namespace Ostrel {

namespace {

/// The maximum number of live frames that may wait while the pictures are visible, and while they aren't. The
/// second limit also applies until the decoder has caught up afterwards. If there are more frames, the
/// decoder has fallen behind and continues at the next key frame.
constexpr std::size_t maxWaitingFrames = 50, maxWaitingFramesWhileHidden = 1000;
/// A new key frame replaces the waiting frames if there are more than this. Fewer are normal and aren't
/// skipped.
constexpr std::size_t usualWaiting = 3;

} // namespace

PictureDecoder::PictureDecoder(const CameraHandle& camera, Receiver receive, ChosenReceiver receiveChosen)
    : m_camera(camera), m_receive(std::move(receive)), m_receiveChosen(std::move(receiveChosen)) {}

PictureDecoder::~PictureDecoder() = default;

void PictureDecoder::setSteps(const Common::Conversion::Sequence& steps) {
    const std::lock_guard lock(m_mutex);
    // Keep the current decoder if only other steps have changed: a new one couldn't show a picture until the
    // next key frame.
    if (steps == m_steps)
        return;
    m_steps = steps;
    m_hasNewSteps = true;
    if (!steps.empty() && !m_thread.joinable())
        m_thread = std::jthread([this](const std::stop_token& stop) { run(stop); });
}

bool PictureDecoder::isNeeded() const {
    const std::lock_guard lock(m_mutex);
    return !m_steps.empty();
}

void PictureDecoder::setSeen(bool isSeen) {
    const std::lock_guard lock(m_mutex);
    if (isSeen && !m_isSeen)
        m_isCatchingUp = true;
    m_isSeen = isSeen;
    m_changed.notify_all();
}

void PictureDecoder::clear() {
    const std::lock_guard lock(m_mutex);
    m_waiting.clear();
    m_chosen.reset();
    m_offered.reset();
    m_received.reset();
}

void PictureDecoder::choose(const Common::FrameHandle& frame) {
    const std::lock_guard lock(m_mutex);
    m_chosen = frame;
    m_changed.notify_all();
}

bool PictureDecoder::add(const CameraFrame::Handle& frame) {
    const std::lock_guard lock(m_mutex);
    if (frame->source() != CameraFrame::Live)
        return addRecorded(frame);
    addLive(frame);
    m_changed.notify_all();
    return true;
}

bool PictureDecoder::addRecorded(const CameraFrame::Handle& frame) {
    if (!m_isSeen || m_received == frame)
        return true;
    if (m_offered != frame) {
        m_offered = frame;
        m_waiting.assign(1, frame);
        m_changed.notify_all();
    }
    return false;
}

void PictureDecoder::addLive(const CameraFrame::Handle& frame) {
    if (CompressedFrame::isIndependentlyDecodable(*frame->frame())) {
        if (!m_isSeen || m_waiting.size() > usualWaiting)
            m_waiting.clear();
        m_isWaitingForKeyFrame = false;
    } else if (m_waiting.size() >=
               (m_isSeen && !m_isCatchingUp ? maxWaitingFrames : maxWaitingFramesWhileHidden)) {
        m_waiting.clear();
        m_isWaitingForKeyFrame = true;
    }
    if (!m_isWaitingForKeyFrame)
        m_waiting.push_back(frame);
}

// Called on the decoder's thread

void PictureDecoder::run(const std::stop_token& stop) {
    QThread::currentThread()->setObjectName("Decode: " + m_camera->name());
    DisplayConversion conversion(m_camera);
    while (const std::optional<Work> work = next(stop)) {
        {
            const std::lock_guard lock(m_mutex);
            if (std::exchange(m_hasNewSteps, false))
                conversion.refresh(m_steps);
        }
        const Common::FrameHandle frame = work->chosen ? work->chosen : work->frame->frame();
        const Common::FrameHandle picture = conversion.convert(frame, frame->getTimestamp());
        if (picture && work->chosen)
            m_receiveChosen(picture);
        else if (picture)
            deliver(boost::make_shared<const CameraFrame>(work->frame->source(), picture, m_camera->key()),
                    stop);
        const std::lock_guard lock(m_mutex);
        if (work->frame && work->frame == m_offered)
            m_received = std::exchange(m_offered, {});
    }
}

/// Waits for the next frame to decode. Returns nothing if the thread must exit.
std::optional<PictureDecoder::Work> PictureDecoder::next(const std::stop_token& stop) {
    std::unique_lock lock(m_mutex);
    if (m_waiting.empty())
        m_isCatchingUp = false;
    m_changed.wait(lock, stop, [this] { return m_chosen || (m_isSeen && !m_waiting.empty()); });
    if (stop.stop_requested())
        return {};
    if (m_chosen)
        return Work{{}, std::exchange(m_chosen, {})};
    const Work work{m_waiting.front(), {}};
    m_waiting.pop_front();
    return work;
}

void PictureDecoder::deliver(const CameraFrame::Handle& picture, const std::stop_token& stop) {
    constexpr std::chrono::milliseconds beforeNextOffer(2);
    while (!m_receive(picture)) {
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, stop, beforeNextOffer, [this] { return !m_isSeen; });
        if (stop.stop_requested() || !m_isSeen)
            return;
    }
}

} // namespace Ostrel
