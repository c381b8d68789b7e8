#pragma once

#include "application/engine/hosting/camera_services.h"
#include "common/data/frame.h"

#include <QTimer>

#include <chrono>
#include <functional>
#include <future>
#include <map>
#include <optional>
#include <set>

namespace Ostrel {

/// Reads frames out of the recording under review, those of all cameras side by side, and shows each when it
/// comes. While one is late, of all moments asked for the last one counts. Main thread only.
class FrameRetriever {
public:
    /// Without a frame where the camera has none at that time.
    using Show = std::function<void(CameraKey, const Common::FrameHandle&)>;

    explicit FrameRetriever(Show show);

    void retrieve(const std::set<CameraKey>& cameras, Common::Timestamp time);
    /// Nobody wants what is still to come.
    void abandonReads() { m_readings.clear(); }

private:
    struct Reading {
        std::future<Common::FrameHandle> frame;
        std::optional<Common::Timestamp> next;
    };

    void showRead(std::chrono::milliseconds timeout);

    const Show m_show;
    std::map<CameraKey, Reading> m_readings;
    QTimer m_pollTimer;
};

} // namespace Ostrel
