#pragma once

#include "application/engine/cameras/camera.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

/// The control panel's page "Driver": the camera's name, its driver and live display.
class CameraDriverWidget : public QWidget {
    Q_OBJECT

public:
    explicit CameraDriverWidget(const CameraHandle& camera);
    ~CameraDriverWidget() override;

    void connectSignals();
    void disconnectSignals();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
