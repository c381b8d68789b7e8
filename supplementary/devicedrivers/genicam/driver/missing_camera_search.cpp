#include "supplementary/devicedrivers/genicam/driver/missing_camera_search.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds usualPause = 2s;
/// If the camera is found but can't be connected, the pause doubles after each attempt, up to this limit.
/// Each attempt blocks user input for a while.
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
            // The network may be unavailable, too. The search will be repeated.
        }
        QMetaObject::invokeMethod(
            &m_timer, [this, identifier] { takeResult(identifier); }, Qt::QueuedConnection);
        return isFound;
    });
}

void MissingCameraSearch::takeResult(const QString& identifier) {
    const bool isFound = m_search.get();
    // In the meantime, the search may have been stopped, or the user may have connected a camera.
    if (!m_timer.isActive() || m_owner.missingCamera() != identifier)
        return;
    const bool hasConnectFailed = isFound && !m_owner.connectCamera();
    m_timer.setInterval(hasConnectFailed ? std::min(2 * m_timer.intervalAsDuration(), maxPause) : usualPause);
}
