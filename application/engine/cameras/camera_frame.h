#pragma once

#include "application/engine/hosting/camera_services.h"
#include "common/data/frame.h"

#include <boost/shared_ptr.hpp>

#include <QMetaType>

namespace Ostrel {

/// A frame on its way from a `FrameSource` to its receivers. All of them share it, so it must not be changed.
class CameraFrame {
public:
    using Handle = boost::shared_ptr<const CameraFrame>;
    /// `Preroll` marks live frames from before their receiver was added. They are only needed to decode the
    /// frames after them.
    enum Source : int { Live = 0, Review = 1, Export = 2, Preroll = 3 };

    CameraFrame(Source source, Common::FrameHandle frame, CameraKey camera)
        : m_source(source), m_frame(std::move(frame)), m_camera(camera) {}

    Source source() const { return m_source; }
    const Common::FrameHandle& frame() const { return m_frame; }
    CameraKey cameraKey() const { return m_camera; }

private:
    const Source m_source;
    const Common::FrameHandle m_frame;
    const CameraKey m_camera;
};

} // namespace Ostrel

Q_DECLARE_METATYPE(Ostrel::CameraFrame::Handle)
