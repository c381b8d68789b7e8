/*
 * Builds the closing report of the wizard. The constructor only lays out an empty label;
 * `initializePage` fills it from the device manager and the intro page, so the text reflects the
 * state on entering the page, not when the wizard was created.
 */
#include "installers/u3vsetup/success_page.h"

#include <QVBoxLayout>

SuccessPage::SuccessPage(const DeviceManager& manager, const IntroPage& intro)
    : m_manager(manager), m_intro(intro), m_text(new QLabel) {
    m_text->setObjectName("m_text");
    // With an explicit format, the label shows characters such as "<" literally instead of
    // detecting markup, and keeps the line breaks.
    m_text->setTextFormat(Qt::PlainText);
    m_text->setWordWrap(true);
    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(m_text);
    layout->addStretch();
}

void SuccessPage::initializePage() {
    setTitle(m_intro.isUninstall() ? "USB3 Vision Device Driver Uninstallation Complete"
                                   : "USB3 Vision Device Driver Installation Complete");
    QString text = "Drivers are installed for these devices:\n";
    const auto installed = m_manager.installed();
    for (const InstalledCameras::Entry& entry : installed)
        text += entry.description() + '\n';
    if (installed.empty())
        text += "[ No devices currently installed ]\n";
    const QStringList unusable = m_manager.unusable();
    if (!unusable.isEmpty())
        text += "\nUnplug these cameras and plug them in again:\n" + unusable.join('\n') +
                "\n\nIf that doesn't help: those who use this computer from another one must belong to the "
                "group \"video\".";
    m_text->setText(text);
}
