/*
 * Holds the single object that the engine asks about windows, creating a windowless default on
 * first use.
 */
#include "application/engine/displays.h"

namespace Ostrel {

namespace {
std::unique_ptr<Displays> installed;
}

Displays& Displays::instance() {
    if (!installed)
        installed = std::make_unique<Displays>();
    return *installed;
}

void Displays::install(std::unique_ptr<Displays> displays) {
    // Destroys the previous object, so references obtained from `instance` earlier become invalid.
    installed = std::move(displays);
}

std::set<CameraKey> Displays::selectedCameras() {
    return {};
}
std::set<CameraKey> Displays::visibleCameras() {
    return {};
}
std::vector<CameraDisplay*> Displays::displaysOf(CameraKey) {
    return {};
}
void Displays::showAllCameras() {}

void Displays::showFrames(CameraKey camera, FrameSource& source) {
    // Visibility is checked only now: a display shown later isn't added by this call.
    for (CameraDisplay* const display : displaysOf(camera))
        if (display->isShown())
            source.addFrameListener(display);
}

} // namespace Ostrel
