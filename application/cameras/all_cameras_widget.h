#pragma once

#include <QFrame>

#include <memory>

namespace Ostrel {

class VideoArea;

/// The list of all live cameras or, in the review perspective, of the cameras in the open recording. In the
/// control window, it also makes the pictures of new cameras visible.
class AllCamerasWidget : public QFrame {
    Q_OBJECT

public:
    AllCamerasWidget(VideoArea* pictures, bool expanded);
    ~AllCamerasWidget() override;

    /// Must be called before the window connects its own signals. The window adds new cameras to its camera
    /// order, and this list only recognizes a camera as new if it isn't in that order yet.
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
