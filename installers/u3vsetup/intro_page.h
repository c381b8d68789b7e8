#pragma once

#include <QRadioButton>
#include <QWizardPage>

class IntroPage : public QWizardPage {
    Q_OBJECT
public:
    IntroPage();

    bool isUninstall() const { return m_uninstall->isChecked(); }

private:
    QRadioButton* const m_install;
    QRadioButton* const m_uninstall;
};
