#pragma once

#include <QTimer>

#include <functional>

namespace Ostrel {

/// What a drag asks for, at most every 250 ms; what comes in between waits, and only the last
/// of it is done.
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
    /// A new drag waits for nothing.
    void begin() { m_pause.stop(); }
    /// Does at once what still waits.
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
