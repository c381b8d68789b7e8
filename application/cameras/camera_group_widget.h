#pragma once

#include <QFrame>

#include <cstdint>
#include <memory>

namespace Ostrel {

class VideoArea;

/// One camera group in the left pane, with the list of its cameras.
class CameraGroupWidget : public QFrame {
    Q_OBJECT

public:
    /// Throws if there is no such group.
    CameraGroupWidget(VideoArea* pictures, std::uint64_t group);
    ~CameraGroupWidget() override;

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
