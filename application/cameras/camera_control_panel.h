#pragma once

#include "application/engine/cameras/camera.h"

#include <QFrame>

#include <memory>

namespace Ostrel {

class VideoArea;

/// A camera's settings, shown on tabs below its entry in the list. Each page is created when it is first
/// shown.
class CameraControlPanel : public QFrame {
    Q_OBJECT

public:
    /// Selects `tab` if it exists. `pictures` contains the camera's window.
    CameraControlPanel(const CameraHandle& camera, VideoArea* pictures, const QString& tab);
    ~CameraControlPanel() override;

    void connectSignals();
    void disconnectSignals();

    QString currentTab() const;
    /// Replaces the page "Control" after the driver has created a new settings widget.
    void recreateControlPage();

signals:
    /// Emitted when the user selects another tab.
    void sigTabChanged(const QString& tab);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
