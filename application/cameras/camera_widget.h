#pragma once

#include "application/cameras/selection_type.h"
#include "application/engine/hosting/camera_services.h"

#include <QFrame>

#include <memory>
#include <optional>

namespace Ostrel {

class VideoArea;

/// One camera in the left pane's list: its state, its name, and what shows its window and its
/// control panel. In a group's list there is only the name.
class CameraWidget : public QFrame {
    Q_OBJECT

public:
    /// With the group's key as its member. Raises when there is no such camera.
    CameraWidget(CameraKey camera, VideoArea* pictures, std::optional<std::uint64_t> group = {});
    ~CameraWidget() override;

    CameraKey cameraKey() const;
    void setSelected(bool selected);

    void connectSignals();
    void disconnectSignals();

signals:
    /// The user clicked on it; the list selects.
    void sigSelectEvent(Ostrel::CameraWidget* widget, Ostrel::SelectionType type);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
