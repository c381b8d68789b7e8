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
    std::set<CameraKey> acquiring() const { return keysOf(m_acquisitions); }

    /// Keys of no live camera, and of those that acquire already, change nothing. False when a
    /// camera refuses: it is stopped again, the others run. The log has why, but for those in `quiet`.
    /// Not while `isStarting`.
    bool start(const std::set<CameraKey>& cameras, bool forRecording, const std::set<CameraKey>& quiet = {});
    void stop(const std::set<CameraKey>& cameras);
    /// Some drivers serve events while they are started.
    bool isStarting() const { return m_stoppedMeanwhile.has_value(); }
    /// What such an event asks for: it follows when all are started.
    void afterStart(std::function<void()> action) { m_afterStart.push_back(std::move(action)); }

    /// Has those cameras acquire that a window shows, beside those being recorded, and tries again
    /// later when one refuses. None in the review perspective.
    void followDisplays(bool quiet);
    /// Starts none from now on.
    void close() {
        m_isClosed = true;
        m_afterStart.clear();
    }

private:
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
    std::vector<std::function<void()>> m_afterStart;
    bool m_isClosed = false;
};

} // namespace Ostrel
