#pragma once

#include "application/engine/operations/acquire.h"
#include "application/engine/operations/camera_manager.h"

#include <QTimer>

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <vector>

namespace Ostrel {

class OperationManager;

/// The operation manager's part that runs live acquisitions. The main thread's own.
class LiveCameras {
public:
    explicit LiveCameras(OperationManager& manager);
    ~LiveCameras();
    LiveCameras(const LiveCameras&) = delete;
    LiveCameras& operator=(const LiveCameras&) = delete;

    using AttachRecordings = std::function<void(const std::set<CameraKey>& started)>;
    /// Makes the recording a receiver of these cameras. Called before their first frame.
    void setAttachRecordings(AttachRecordings attach) { m_attachRecordings = std::move(attach); }

    /// Camera 0 stands for any.
    bool isAcquiring(CameraKey camera) const;
    /// Empty when the camera doesn't acquire.
    boost::shared_ptr<FrameSource> acquisition(CameraKey camera) const;
    /// Whether a recording of the camera that begins now has a key frame to begin with.
    bool hasKeyFrame(CameraKey camera) const;
    std::set<CameraKey> acquiring() const { return keysOf(m_acquisitions); }

    /// Keys of no live camera, and of those that acquire already, change nothing. False when a
    /// camera refuses: it is stopped again, the others run. The log has why, but for those in `quiet`.
    /// Not while `isBusy`.
    bool start(const std::set<CameraKey>& cameras, bool forRecording, const std::set<CameraKey>& quiet = {});
    /// Returns when no driver is asked for frames any more.
    void stop(const std::set<CameraKey>& cameras);
    /// Events are served while some drivers start, and while one takes its time to stop.
    bool isBusy() const { return m_stoppedMeanwhile || m_isStopping; }
    /// What such an event wants to start: it follows when all cameras are started or stopped.
    void afterwards(std::function<void()> action);

    /// Has those cameras acquire that a window shows, beside those being recorded, and tries again
    /// later when one refuses. None in the review perspective.
    void followDisplays(bool quiet);
    /// Starts none from now on.
    void close() {
        m_isClosed = true;
        m_afterwards.clear();
    }

private:
    void doPostponed();

    struct Acquisition {
        CameraHandle camera;
        boost::shared_ptr<Acquire> frames;
    };

    OperationManager& m_manager;
    AttachRecordings m_attachRecordings;
    std::map<CameraKey, Acquisition> m_acquisitions;
    QTimer m_retry;
    /// While cameras are being started: those that an event has stopped.
    std::optional<std::set<CameraKey>> m_stoppedMeanwhile;
    bool m_isStopping = false;
    std::vector<std::function<void()>> m_afterwards;
    bool m_isClosed = false;
};

} // namespace Ostrel
