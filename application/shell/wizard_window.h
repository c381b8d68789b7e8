#pragma once

#include <QWizard>

namespace Ostrel {

/// The base class of the program's wizards, which open over the control window.
class WizardWindow : public QWizard {
public:
    explicit WizardWindow(const QString& title);
};

} // namespace Ostrel
