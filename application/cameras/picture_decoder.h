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
    /// Receives the decoded pictures on the decoder's thread. If it returns false, the picture is offered
    /// again.
    using Receiver = std::function<bool(const CameraFrame::Handle& picture)>;
    /// Receives the pictures of frames passed to `choose`, also on the decoder's thread.
    using ChosenReceiver = std::function<void(const Common::FrameHandle& picture)>;

    PictureDecoder(const CameraHandle& camera, Receiver receive, ChosenReceiver receiveChosen);
    PictureDecoder(const PictureDecoder&) = delete;
    PictureDecoder& operator=(const PictureDecoder&) = delete;
    ~PictureDecoder();

    /// Sets the decoding steps. They are empty for a camera that sends uncompressed pixels.
    void setSteps(const Common::Conversion::Sequence& steps);
    /// While the pictures aren't visible, they aren't decoded. Live frames since the last key frame are kept.
    void setSeen(bool isSeen);
    /// Discards all frames that haven't been decoded yet.
    void clear();
    /// Decodes a single frame. Only the last frame passed to this function counts.
    void choose(const Common::FrameHandle& frame);

    // Thread-safe

    /// Returns true if the camera's frames have to be decoded.
    bool isNeeded() const;
    /// Returns false if a recorded frame must be offered again. This is the case until its picture has been
    /// received.
    bool add(const CameraFrame::Handle& frame);

private:
    struct Work {
        CameraFrame::Handle frame;
        /// Set instead of `frame` if the frame was passed to `choose`.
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
    // Protected by `m_mutex`.
    Common::Conversion::Sequence m_steps;
    bool m_hasNewSteps = false;
    std::deque<CameraFrame::Handle> m_waiting;
    Common::FrameHandle m_chosen;
    /// The recorded frame that is being decoded, and the last one whose picture has been received.
    CameraFrame::Handle m_offered, m_received;
    bool m_isSeen = false;
    /// True until the frames that arrived while the pictures weren't visible have been decoded.
    bool m_isCatchingUp = false;
    bool m_isWaitingForKeyFrame = false;

    /// Started when decoding steps are first set.
    std::jthread m_thread;
};

} // namespace Ostrel
