#pragma once

#include "application/engine/cameras/camera.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

class VideoArea;

/// The control panel's page "Conversion": the steps between the camera and its picture.
class CameraConvert : public QWidget {
    Q_OBJECT

public:
    /// The area has the camera's picture.
    CameraConvert(const CameraHandle& camera, VideoArea* pictures);
    ~CameraConvert() override;

    void connectSignals();
    void disconnectSignals();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
