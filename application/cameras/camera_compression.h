#pragma once

#include "application/engine/cameras/camera.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

/// The control panel's page "Record": how the camera's frames are compressed, and which of
/// them are left out.
class CameraCompression : public QWidget {
    Q_OBJECT

public:
    explicit CameraCompression(const CameraHandle& camera);
    ~CameraCompression() override;

    void connectSignals();
    void disconnectSignals();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
