/*
 * Shows each recording format in a tab and keeps the saved list in the order of the tabs.
 * `sigLoad` rebuilds the tabs from the settings. An edit inside a tab replaces just that entry
 * through `onFormatChanged`, while adding or removing a tab goes through `store`, which writes the
 * whole list. The index in each form must equal its tab's position, because edits are saved by
 * that index.
 */
#include "application/settings/record_formats_widget.h"

#include "application/settings/file_sink_settings_widget.h"
#include "application/settings/settings_controls.h"
#include "application/widgets/double_click_filter.h"
#include "application/widgets/tool_bar.h"

#include <QTabWidget>
#include <QVBoxLayout>

namespace Ostrel {

namespace {
constexpr int maxFormats = 2;
}

RecordFormatsWidget::RecordFormatsWidget(SettingsControls& controls)
    : m_controls(controls), m_tabs(new QTabWidget) {
    auto* toolBar = new ToolBar;
    m_add = toolBar->add("Add Format", "add_format.ico", "Add a new recording format", this,
                         [this] { onAddClicked(); });
    m_remove = toolBar->add("Remove Format", "remove_format.ico", "Remove the selected recording format",
                            this, [this] { onRemoveClicked(); });
    DoubleClickFilter::install(toolBar->widgetForAction(m_remove));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(toolBar);
    layout->addWidget(m_tabs);
    connect(&controls, &SettingsControls::sigLoad, this,
            [this](const Application::Settings& settings) { load(settings.Record.FileSinkSettings); });
    updateActions();
}

void RecordFormatsWidget::load(const QVector<FileSink::Settings>& formats) {
    const int current = m_tabs->currentIndex();
    while (m_tabs->count() > 0)
        removeTab(0);
    for (const FileSink::Settings& format : formats)
        addTab(format);
    // Stay on the same tab if it still exists: with tab 1 selected and one format left, tab 0 is
    // selected. The inner `std::max` keeps the upper bound at 0 when there are no tabs.
    m_tabs->setCurrentIndex(std::clamp(current, 0, std::max(0, m_tabs->count() - 1)));
    updateActions();
}

void RecordFormatsWidget::addTab(const FileSink::Settings& format) {
    const int index = m_tabs->count();
    auto* form = new FileSinkSettingsWidget(index);
    form->setSettings(format);
    m_tabs->addTab(form, QString("Format %1").arg(index + 1));
    connect(form, &FileSinkSettingsWidget::sigChanged, this, &RecordFormatsWidget::onFormatChanged);
}

void RecordFormatsWidget::removeTab(int index) {
    QWidget* form = m_tabs->widget(index);
    m_tabs->removeTab(index);
    // `QTabWidget::removeTab` doesn't delete the page. Disconnect it so that a late signal can't
    // save its settings under an index that now belongs to another tab.
    form->disconnect(this);
    form->deleteLater();
}

FileSinkSettingsWidget* RecordFormatsWidget::formatAt(int index) const {
    return qobject_cast<FileSinkSettingsWidget*>(m_tabs->widget(index));
}

void RecordFormatsWidget::onAddClicked() {
    if (m_tabs->count() >= maxFormats)
        return;
    FileSink::Settings format;
    format.destination = Application::userProductFolder() + "/Recordings";
    addTab(format);
    store();
    m_tabs->setCurrentIndex(m_tabs->count() - 1);
}

void RecordFormatsWidget::onRemoveClicked() {
    if (m_tabs->currentIndex() < 0)
        return;
    removeTab(m_tabs->currentIndex());
    store();
}

void RecordFormatsWidget::onFormatChanged(int index) {
    const FileSinkSettingsWidget* form = formatAt(index);
    m_controls.change([&](Application::Settings& settings) {
        // Skip the change if the tab or its entry doesn't exist.
        if (form && index < settings.Record.FileSinkSettings.size())
            settings.Record.FileSinkSettings[index] = form->settings();
    });
}

void RecordFormatsWidget::store() {
    QVector<FileSink::Settings> formats;
    for (int i = 0; i < m_tabs->count(); ++i) {
        // Number the tabs again: after removing the first of two, the remaining form goes from
        // index 1 to 0. With its old index, its edits would miss the saved entry.
        m_tabs->setTabText(i, QString("Format %1").arg(i + 1));
        formatAt(i)->setIndex(i);
        formats += formatAt(i)->settings();
    }
    m_controls.change([&](Application::Settings& settings) { settings.Record.FileSinkSettings = formats; });
    updateActions();
}

void RecordFormatsWidget::updateActions() {
    m_add->setEnabled(m_tabs->count() < maxFormats);
    m_remove->setEnabled(m_tabs->count() > 0);
}

} // namespace Ostrel
