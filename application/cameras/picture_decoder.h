#pragma once

#include "application/cameras/display_conversion.h"
#include "application/engine/cameras/camera_frame.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

namespace Ostrel {

/// Decodes the compressed frames of a network camera for one camera window.
///
/// Most of these frames can only be decoded after the ones before them. So the decoder receives every frame,
/// and `DisplayQueue` only drops frames that are already decoded. The decoder has its own thread, because a
/// step back in a recording can take a second: all frames since the last key frame have to be decoded.
/// Callers that pass live frames never wait.
class PictureDecoder {
public:
    /// Gets the pictures on the decoder's thread. False: it is offered again.
    using Receiver = std::function<bool(const CameraFrame::Handle& picture)>;
    /// The same for frames that were `choose`n.
    using ChosenReceiver = std::function<void(const Common::FrameHandle& picture)>;

    PictureDecoder(const CameraHandle& camera, Receiver receive, ChosenReceiver receiveChosen);
    PictureDecoder(const PictureDecoder&) = delete;
    PictureDecoder& operator=(const PictureDecoder&) = delete;
    ~PictureDecoder();

    /// None for a camera that sends pixels.
    void setSteps(const Common::Conversion::Sequence& steps);
    /// While nobody sees the pictures none is decoded. Those since the last key frame wait.
    void setSeen(bool isSeen);
    /// Forgets what waits.
    void clear();
    /// Only the one chosen last counts.
    void choose(const Common::FrameHandle& frame);

    // From any thread

    /// Whether the camera's frames need it.
    bool isNeeded() const;
    /// False when a recorded frame is to be offered again: until its picture has been received.
    bool add(const CameraFrame::Handle& frame);

private:
    struct Work {
        CameraFrame::Handle frame;
        /// In place of it.
        Common::FrameHandle chosen;
    };

    void addLive(const CameraFrame::Handle& frame);
    bool addRecorded(const CameraFrame::Handle& frame);
    void run(const std::stop_token& stop);
    std::optional<Work> next(const std::stop_token& stop);
    void deliver(const CameraFrame::Handle& picture, const std::stop_token& stop);

    const CameraHandle m_camera;
    const Receiver m_receive;
    const ChosenReceiver m_receiveChosen;

    mutable std::mutex m_mutex;
    std::condition_variable_any m_changed;
    // Guarded by `m_mutex`.
    Common::Conversion::Sequence m_steps;
    bool m_hasNewSteps = false;
    std::deque<CameraFrame::Handle> m_waiting;
    Common::FrameHandle m_chosen;
    /// The recorded frame that is being offered, and the last one whose picture has been received.
    CameraFrame::Handle m_offered, m_received;
    bool m_isSeen = false;
    /// What came while nobody saw the pictures isn't done yet.
    bool m_isCatchingUp = false;
    bool m_isWaitingForKeyFrame = false;

    /// From the first frame on.
    std::jthread m_thread;
};

} // namespace Ostrel
