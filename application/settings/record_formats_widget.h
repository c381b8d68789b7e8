#pragma once

#include "application/engine/recording/file_sink.h"

#include <QWidget>

class QAction;
class QTabWidget;

namespace Ostrel {

class FileSinkSettingsWidget;
class SettingsControls;

/// Edits the formats that are recorded at the same time, with a tab for each.
class RecordFormatsWidget : public QWidget {
    Q_OBJECT

public:
    explicit RecordFormatsWidget(SettingsControls& controls);

private:
    void load(const QVector<FileSink::Settings>& formats);
    void addTab(const FileSink::Settings& format);
    void removeTab(int index);
    void onAddClicked();
    void onRemoveClicked();
    void onFormatChanged(int index);
    FileSinkSettingsWidget* formatAt(int index) const;
    /// Saves all formats after a tab has been added or removed.
    void store();
    void updateActions();

    SettingsControls& m_controls;
    QTabWidget* m_tabs;
    QAction* m_add;
    QAction* m_remove;
};

} // namespace Ostrel
