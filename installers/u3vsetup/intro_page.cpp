#include "installers/u3vsetup/intro_page.h"

#include <QLabel>
#include <QVBoxLayout>

IntroPage::IntroPage()
    : m_install(new QRadioButton("&Install USB3 Vision Driver")),
      m_uninstall(new QRadioButton("&Uninstall USB3 Vision Driver")) {
    setTitle("USB3 Vision Driver Installation Manager");
    m_install->setObjectName("m_install");
    m_install->setChecked(true);
    m_uninstall->setObjectName("m_uninstall");
    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(new QLabel("Select an installation option:"));
    layout->addWidget(m_install);
    layout->addWidget(m_uninstall);
    layout->addStretch();
}
