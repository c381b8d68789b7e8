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
    /// Selects `tab` if it exists, otherwise the first one. For the camera of a recording, `tab` is ignored,
    /// and the panel opens on "Conversion". `pictures` contains the camera's window.
    CameraControlPanel(const CameraHandle& camera, VideoArea* pictures, const QString& tab);
    ~CameraControlPanel() override;

    void connectSignals();
    void disconnectSignals();

    QString currentTab() const;
    /// Asks the driver for a new settings widget, and replaces the page "Control" with it.
    void recreateControlPage();

signals:
    /// Emitted when the user selects another tab.
    void sigTabChanged(const QString& tab);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
