#pragma once

#include "application/engine/cameras/camera.h"

#include <QFrame>

#include <memory>

namespace Ostrel {

class VideoArea;

/// A camera's settings below its entry in the list, on tabs. A page is made when it is first
/// shown.
class CameraControlPanel : public QFrame {
    Q_OBJECT

public:
    /// Opens with that tab where there is one. The area has the camera's picture.
    CameraControlPanel(const CameraHandle& camera, VideoArea* pictures, const QString& tab);
    ~CameraControlPanel() override;

    void connectSignals();
    void disconnectSignals();

    QString currentTab() const;
    /// The driver has made its settings widget anew.
    void recreateControlPage();

signals:
    /// The user chose another one.
    void sigTabChanged(const QString& tab);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
