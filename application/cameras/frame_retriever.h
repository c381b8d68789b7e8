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

/// Reads frames from the recording under review in the background, for all cameras in parallel, and shows
/// each one as soon as it has been read. If other times are requested while a camera's frame is still being
/// read, only the frame at the latest of these times is read next. Main thread only.
class FrameRetriever {
public:
    /// Shows a frame. It is null if the camera has none at that time, or if it couldn't be read.
    using Show = std::function<void(CameraKey, const Common::FrameHandle&)>;

    explicit FrameRetriever(Show show);

    void retrieve(const std::set<CameraKey>& cameras, Common::Timestamp time);
    /// Ignores the frames that are still being read.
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
