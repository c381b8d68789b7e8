#include "supplementary/devicedrivers/genicam/driver/missing_camera_search.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds usualPause = 2s;
/// After each attempt to connect a camera that is there and refuses, the next one waits twice as
/// long: an attempt holds up the user.
constexpr std::chrono::milliseconds maxPause = 32s;

} // namespace

MissingCameraSearch::MissingCameraSearch(Owner owner) : m_owner(std::move(owner)) {
    m_timer.setInterval(usualPause);
    QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this] { look(); });
}

MissingCameraSearch::~MissingCameraSearch() {
    stop();
}

void MissingCameraSearch::stop() {
    m_timer.stop();
    if (m_search.valid())
        m_search.wait();
}

void MissingCameraSearch::look() {
    const QString identifier = m_owner.missingCamera();
    if (identifier.isEmpty() || m_search.valid())
        return;
    m_search = std::async(std::launch::async, [this, identifier] {
        bool isFound = false;
        try {
            isFound = m_owner.findCamera(identifier);
        } catch (...) {
            // The network may be gone, too: it is looked for again.
        }
        QMetaObject::invokeMethod(
            &m_timer, [this, identifier] { takeResult(identifier); }, Qt::QueuedConnection);
        return isFound;
    });
}

void MissingCameraSearch::takeResult(const QString& identifier) {
    const bool isFound = m_search.get();
    // It may have been stopped, or the user may have connected a camera meanwhile.
    if (!m_timer.isActive() || m_owner.missingCamera() != identifier)
        return;
    const bool hasConnectFailed = isFound && !m_owner.connectCamera();
    m_timer.setInterval(hasConnectFailed ? std::min(2 * m_timer.intervalAsDuration(), maxPause) : usualPause);
}
