#pragma once

#include <QTimer>

#include <functional>

namespace Ostrel {

/// Limits how often dragging the mouse runs an action, to once every 250 ms. If there are several actions in
/// between, only the last one runs.
class DragPace {
public:
    DragPace() {
        m_pause.setSingleShot(true);
        m_pause.setInterval(250);
        m_pause.callOnTimeout([this] { finish(); });
    }

    void run(std::function<void()> action) {
        m_next = std::move(action);
        if (!m_pause.isActive())
            finish();
    }
    /// Called when a new drag starts. Its first action runs immediately.
    void begin() { m_pause.stop(); }
    /// Runs the pending action immediately, if there is one.
    void finish() {
        if (const auto action = std::exchange(m_next, nullptr)) {
            m_pause.start();
            action();
        }
    }

private:
    QTimer m_pause;
    std::function<void()> m_next;
};

} // namespace Ostrel
