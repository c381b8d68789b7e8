#pragma once

#include <QFrame>

#include <memory>

namespace Ostrel {

class VideoArea;

/// The list of all cameras, live ones or those of the recording under review. In the control
/// window it makes a new camera's picture visible.
class AllCamerasWidget : public QFrame {
    Q_OBJECT

public:
    AllCamerasWidget(VideoArea* pictures, bool expanded);
    ~AllCamerasWidget() override;

    /// Before the window connects its own: a camera that already has a place in the window's
    /// order counts as one that the user has hidden.
    void connectSignals();
    void disconnectSignals();

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
