#pragma once

// What greets a new user: a tour of the program, then the wizard for a first camera.

namespace Ostrel {

/// At start-up the tour opens for new users only, and for those who want it each time.
void showOverviewWizard(bool atStartup);
bool isOverviewWizardOpen();
/// The user has seen the camera wizard beside the tour: it isn't offered again after it.
void setNewCameraWizardShown();

/// For those who have no camera, unless they don't want it.
void offerFirstCamera();

} // namespace Ostrel
