/*
 * A plain scroll area that adds no behavior of its own when it is shown.
 */
#include "application/shell/settings_widget.h"

namespace Ostrel {

struct SettingsWidget::Impl {};

SettingsWidget::SettingsWidget(VideoWindow*) : m_impl(new Impl) {}
SettingsWidget::~SettingsWidget() = default;

void SettingsWidget::showReviewSettings() {}

void SettingsWidget::showEvent(QShowEvent* event) {
    QScrollArea::showEvent(event);
}

} // namespace Ostrel
