#pragma once

#include "application/shell/wizard_window.h"

namespace Ostrel {

/// A tour of the program, beside which everything can be tried out: it stays on top, and
/// `OpenDialogs` hides it where it would be in the way.
class OverviewWizard : public WizardWindow {
    Q_OBJECT

public:
    OverviewWizard();
};

} // namespace Ostrel
