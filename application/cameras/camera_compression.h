#pragma once

#include "application/engine/cameras/camera.h"

#include <QWidget>

#include <memory>

namespace Ostrel {

/// The control panel's page "Record", which sets how the camera's frames are compressed and how many of them
/// are skipped.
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
