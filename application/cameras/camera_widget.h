#pragma once

#include "application/cameras/selection_type.h"
#include "application/engine/hosting/camera_services.h"

#include <QFrame>

#include <memory>
#include <optional>

namespace Ostrel {

class VideoArea;

/// One camera's entry in a list of the left pane, with its state, its name, and buttons that show its window
/// and its control panel. In a group's list, there is only the name.
class CameraWidget : public QFrame {
    Q_OBJECT

public:
    /// If `group` is set, creates an entry for that group's list. Throws if there is no such camera.
    CameraWidget(CameraKey camera, VideoArea* pictures, std::optional<std::uint64_t> group = {});
    ~CameraWidget() override;

    CameraKey cameraKey() const;
    void setSelected(bool selected);

    void connectSignals();
    void disconnectSignals();

signals:
    /// Emitted when the user clicks the entry. The list then changes the selection.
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
