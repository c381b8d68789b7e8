#pragma once

#include "application/shell/wizard_window.h"

namespace Ostrel {

/// An overview of the program. The user can try everything while it is open: it stays on top of the other
/// windows, and `OpenDialogs` hides it while it could cover a dialog.
class OverviewWizard : public WizardWindow {
    Q_OBJECT

public:
    OverviewWizard();
};

} // namespace Ostrel
