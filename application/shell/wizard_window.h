#pragma once

#include <QWizard>

namespace Ostrel {

/// What the program's wizards have in common: they open over the control window.
class WizardWindow : public QWizard {
public:
    explicit WizardWindow(const QString& title);
};

} // namespace Ostrel
