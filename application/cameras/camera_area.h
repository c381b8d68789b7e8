#pragma once

#include <QScrollArea>

#include <memory>

namespace Ostrel {

class VideoArea;

/// The left pane's page with all cameras and, below them, the camera groups.
class CameraArea : public QScrollArea {
    Q_OBJECT

public:
    /// `pictures` belongs to the same video window. The entries of the list find the camera windows and the
    /// window's `WindowCameras` there.
    explicit CameraArea(VideoArea* pictures);
    ~CameraArea() override;

    void connectSignals();
    void disconnectSignals();

    bool eventFilter(QObject* object, QEvent* event) override;

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
