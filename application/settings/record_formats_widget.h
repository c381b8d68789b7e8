#pragma once

#include "application/engine/recording/file_sink.h"

#include <QWidget>

class QAction;
class QTabWidget;

namespace Ostrel {

class FileSinkSettingsWidget;
class SettingsControls;

/// The formats that are recorded side by side: each has a tab.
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
    /// After tabs have come or gone.
    void store();
    void updateActions();

    SettingsControls& m_controls;
    QTabWidget* m_tabs;
    QAction* m_add;
    QAction* m_remove;
};

} // namespace Ostrel
