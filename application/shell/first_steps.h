#pragma once

// What a new user sees first: an overview of the program, and then the wizard for a first camera.

namespace Ostrel {

/// Shows the overview. When the program starts, it is shown only to new users, and to those who want to see
/// it each time.
void showOverviewWizard(bool atStartup);
bool isOverviewWizardOpen();
/// Called when the user has seen the wizard for a new camera. If the overview is open at that time, the
/// wizard won't be offered again after it.
void setNewCameraWizardShown();

/// Shows the wizard for a new camera if there is no camera yet, unless the user has disabled this.
void offerFirstCamera();

} // namespace Ostrel
