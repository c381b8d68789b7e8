/*
 * Keeps an index and a FileSink::Settings value, and returns the settings as they were last set.
 * Before the first call of setSettings(), settings() returns the value that empty braces give.
 */
#include "application/shell/file_sink_settings_widget.h"

namespace Ostrel {

struct FileSinkSettingsWidget::Impl {
    int index;
    FileSink::Settings settings;
};

FileSinkSettingsWidget::FileSinkSettingsWidget(int index) : m_impl(new Impl{index, {}}) {}
FileSinkSettingsWidget::~FileSinkSettingsWidget() = default;

void FileSinkSettingsWidget::setIndex(int index) {
    m_impl->index = index;
}

void FileSinkSettingsWidget::setSettings(const FileSink::Settings& settings) {
    m_impl->settings = settings;
}

FileSink::Settings FileSinkSettingsWidget::settings() const {
    return m_impl->settings;
}

} // namespace Ostrel
