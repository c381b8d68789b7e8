#pragma once

#include "application/engine/cameras/camera.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

class VideoArea;

/// The control panel's page "Conversion", which edits the steps that convert the camera's frames.
class CameraConvert : public QWidget {
    Q_OBJECT

public:
    /// `pictures` contains the camera's window.
    CameraConvert(const CameraHandle& camera, VideoArea* pictures);
    ~CameraConvert() override;

    void connectSignals();
    void disconnectSignals();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
