#include "application/shell/wizard_window.h"

#include "application/engine/application.h"
#include "application/shell/window_manager.h"

namespace Ostrel {

WizardWindow::WizardWindow(const QString& title) : QWizard(theApplication->windowManager()->controlWindow()) {
    setWindowModality(Qt::WindowModal);
    setWindowTitle(title);
    setWizardStyle(ModernStyle);
    setOption(NoBackButtonOnStartPage);
    // Large enough for all texts. QWizard doesn't ensure this itself.
    resize(640, 480);
}

} // namespace Ostrel
