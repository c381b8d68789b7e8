/*
 * Assembles the wizard. The pages appear in the order in which the constructor adds them, and both
 * later pages keep a reference to the same intro page.
 */
#include "installers/u3vsetup/u3v_wizard.h"

#include "installers/u3vsetup/intro_page.h"
#include "installers/u3vsetup/select_u3v_device_page.h"
#include "installers/u3vsetup/success_page.h"

#include <QCoreApplication>
#include <QFile>
#include <QMessageBox>

U3VWizard::U3VWizard(const DeviceManager& manager) {
    setWindowTitle("Ventrock USB3 Vision");
    setWizardStyle(ModernStyle);
    resize(680, 600);
    setOption(HaveCustomButton1);
    setOption(NoCancelButtonOnLastPage);
    setButtonText(CustomButton1, "About");
    connect(this, &QWizard::customButtonClicked, this, &U3VWizard::showAbout);

    auto* const intro = new IntroPage;
    // `addPage` gives the wizard ownership of the page, so nothing here deletes it.
    addPage(intro);
    addPage(new SelectU3VDevicePage(manager, *intro));
    addPage(new SuccessPage(manager, *intro));
}

void U3VWizard::showAbout() {
    QFile licenses(QCoreApplication::applicationDirPath() + "/Legal/Licenses.txt");
    // The condition opens the file before either text is built, so `errorString` describes this
    // attempt.
    QMessageBox::information(this, "About",
                             licenses.open(QFile::ReadOnly)
                                 ? QString::fromUtf8(licenses.readAll())
                                 : licenses.fileName() + " can't be read: " + licenses.errorString());
}
