/*
 * Picks one icon for a camera by testing its states in order of priority, so the first match wins.
 */
#include "application/cameras/camera_state_icon.h"

namespace Ostrel {

QString cameraStateIcon(const Camera& camera) {
    const CameraState state = camera.state();
    const auto file = [](const char* name) { return QString(":/images/icons/%1.ico").arg(name); };
    if (state.isPaused())
        return file("pause");
    // Tested before recording and live, because this icon replaces theirs while no frames arrive.
    if (((state.isRecording() || state.isLive()) && camera.deliversNoFrames()) || camera.isOmittedByFormat())
        return file("silent");
    if (state.isRecording())
        return file("record");
    if (state.isLive())
        return file("live");
    if (state.isReviewing())
        return file("review");
    return state.isExporting() ? file("export") : QString();
}

} // namespace Ostrel
