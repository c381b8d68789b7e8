#include "application/settings/settings_widget.h"

#include "application/settings/settings_controls.h"
#include "application/settings/settings_tabs.h"

#include <QPushButton>
#include <QShowEvent>
#include <QTabWidget>
#include <QVBoxLayout>

namespace Ostrel {

struct SettingsWidget::Impl {
    SettingsControls controls;
    QTabWidget* tabs = new QTabWidget;
    QWidget* reviewTab = nullptr;
};

SettingsWidget::SettingsWidget(const WindowActions& actions) : m_impl(new Impl) {
    SettingsControls& controls = m_impl->controls;
    QTabWidget& tabs = *m_impl->tabs;
    tabs.addTab(makeGeneralSettings(controls), "General");
    tabs.setTabToolTip(tabs.addTab(makeRecordSettings(controls), "Record"), "Record settings");
    tabs.addTab(m_impl->reviewTab = makeReviewSettings(controls), "Review");
    tabs.addTab(makeVideoDisplaySettings(controls, actions), "Video Display");
    tabs.addTab(makeWindowsSettings(controls, actions), "Windows");
    tabs.addTab(makeTimeDisplaySettings(controls), "Time Display");

    auto* defaults = new QPushButton("Restore Default Settings");
    defaults->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(defaults, &QPushButton::clicked, this, [&controls] {
        theApplication->restoreDefaultSettings();
        controls.load();
    });

    auto* content = new QWidget;
    auto* layout = new QVBoxLayout(content);
    layout->setAlignment(Qt::AlignTop);
    layout->addWidget(&tabs);
    layout->addWidget(defaults);
    setWidgetResizable(true);
    setWidget(content);
}

SettingsWidget::~SettingsWidget() = default;

void SettingsWidget::showReviewSettings() {
    m_impl->tabs->setCurrentWidget(m_impl->reviewTab);
}

void SettingsWidget::showEvent(QShowEvent* event) {
    QScrollArea::showEvent(event);
    // Not when the desktop only brings the window back.
    if (!event->spontaneous())
        m_impl->controls.load();
}

} // namespace Ostrel
