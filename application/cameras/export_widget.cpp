/*
 * Implements an export widget without behaviour: its signal and format functions do nothing, and
 * `exportSettings` returns a new default object on each call.
 */
#include "application/cameras/export_widget.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

struct ExportWidget::Impl {};

ExportWidget::ExportWidget(VideoWindow*) : m_impl(new Impl) {}
ExportWidget::~ExportWidget() = default;

void ExportWidget::connectSignals() {}
void ExportWidget::disconnectSignals() {}
void ExportWidget::refreshFormats() {}

ExportSettingsHandle ExportWidget::exportSettings() {
    return boost::make_shared<ExportSettings>();
}

} // namespace Ostrel
