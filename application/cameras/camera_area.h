#pragma once

#include <QScrollArea>

#include <memory>

namespace Ostrel {

class VideoWindow;

/// The left pane's page with all cameras and, below them, the camera groups.
class CameraArea : public QScrollArea {
    Q_OBJECT

public:
    explicit CameraArea(VideoWindow* window);
    ~CameraArea() override;

    void connectSignals();
    void disconnectSignals();

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
