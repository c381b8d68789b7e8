/*
 * Wraps the settings widget in a page without margins, adds its help and suppresses the context
 * menu. Requests to show the review settings are passed on to the inner widget.
 */
#include "application/settings/settings_viewer.h"

#include "application/settings/settings_widget.h"
#include "application/widgets/help_filter.h"

#include <QVBoxLayout>

namespace Ostrel {

SettingsViewer::SettingsViewer(const WindowActions& actions) : m_settings(new SettingsWidget(actions)) {
    setObjectName("SettingsViewer");
    HelpFilter::addHelp(this, "Application Settings");
    setContextMenuPolicy(Qt::PreventContextMenu);
    auto* layout = new QVBoxLayout(this);
    layout->setAlignment(Qt::AlignTop);
    layout->setContentsMargins(0, 0, 0, 0);
    // The layout makes this page the parent of the settings widget, which is then deleted with it.
    layout->addWidget(m_settings);
}

void SettingsViewer::showReviewSettings() {
    m_settings->showReviewSettings();
}

} // namespace Ostrel
