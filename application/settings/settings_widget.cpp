/*
 * Assembles the settings tabs and the button that restores the defaults. One SettingsControls
 * object is shared by all the tabs, so a single call to its `load` serves them all. That call is
 * made when the application shows the widget and after the defaults are restored.
 */
#include "application/settings/settings_widget.h"

#include "application/settings/settings_controls.h"
#include "application/settings/settings_tabs.h"

#include <QPushButton>
#include <QScrollArea>
#include <QShowEvent>
#include <QTabWidget>
#include <QVBoxLayout>

namespace Ostrel {

// Must outlive the constructor, because the tabs and the button's handler keep references to
// `controls`.
struct SettingsWidget::Impl {
    SettingsControls controls;
    QTabWidget* tabs = new QTabWidget;
    int reviewTab = 0;

    // Puts the page in its own scroll area, which stretches it to the available space, and returns
    // the index of the new tab.
    int addTab(QWidget* page, const QString& name) {
        auto* scrollArea = new QScrollArea;
        scrollArea->setFrameShape(QFrame::NoFrame);
        scrollArea->setWidgetResizable(true);
        scrollArea->setWidget(page);
        return tabs->addTab(scrollArea, name);
    }
};

SettingsWidget::SettingsWidget(const WindowActions& actions) : m_impl(new Impl) {
    SettingsControls& controls = m_impl->controls;
    m_impl->addTab(makeGeneralSettings(controls), "General");
    m_impl->tabs->setTabToolTip(m_impl->addTab(makeRecordSettings(controls), "Record"), "Record settings");
    // The index is kept for showReviewSettings, so tabs can be added or moved without changing
    // that method.
    m_impl->reviewTab = m_impl->addTab(makeReviewSettings(controls), "Review");
    m_impl->addTab(makeVideoDisplaySettings(controls), "Video Display");
    m_impl->addTab(makeWindowsSettings(controls, actions), "Windows");
    m_impl->addTab(makeTimeDisplaySettings(controls), "Time Display");

    auto* defaults = new QPushButton("Restore Default Settings");
    defaults->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    // Qt moves the focus to another widget when the focused control disappears. This must not be the reset
    // button.
    defaults->setFocusPolicy(Qt::NoFocus);
    // The defaults must be restored first; loading before that would leave the old values on the
    // tabs.
    connect(defaults, &QPushButton::clicked, this, [&controls] {
        theApplication->restoreDefaultSettings();
        controls.load();
    });

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_impl->tabs);
    layout->addWidget(defaults);
}

// Defined here because unique_ptr needs the complete Impl to delete it.
SettingsWidget::~SettingsWidget() = default;

void SettingsWidget::showReviewSettings() {
    m_impl->tabs->setCurrentIndex(m_impl->reviewTab);
}

void SettingsWidget::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    // Don't load the settings again when the desktop only restores the window.
    if (!event->spontaneous())
        m_impl->controls.load();
}

} // namespace Ostrel
