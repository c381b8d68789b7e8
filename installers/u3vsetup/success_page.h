/*
 * Reports the result at the end of the wizard. It stores references, so the manager and intro page
 * must outlive it.
 */
#pragma once

#include "installers/u3vsetup/device_manager.h"
#include "installers/u3vsetup/intro_page.h"

#include <QLabel>
#include <QWizardPage>

class SuccessPage : public QWizardPage {
    Q_OBJECT
public:
    SuccessPage(const DeviceManager& manager, const IntroPage& intro);

    void initializePage() override;

private:
    const DeviceManager& m_manager;
    const IntroPage& m_intro;
    QLabel* const m_text;
};
