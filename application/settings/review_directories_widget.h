#pragma once

#include "application/engine/settings.h"

#include <QWidget>

class QTableWidget;

namespace Ostrel {

class SettingsControls;

/// Edits the list of folders that are searched for recordings. The folders that the program itself writes to
/// are always listed. The user can add and remove others.
class ReviewDirectoriesWidget : public QWidget {
    Q_OBJECT

public:
    explicit ReviewDirectoriesWidget(SettingsControls& controls);

private:
    /// The values are the positions in `ReviewSettings::directoryTypes`.
    enum Kind : int { Record = 0, Export = 1, User = 2 };
    struct Directory {
        Kind kind;
        QString path;
        bool isEnabled;
        bool operator==(const Directory&) const = default;
    };
    static QVector<Directory> directoriesOf(const Application::Settings& settings);

    void show(const QVector<Directory>& directories);
    void onEnabledChanged(int row);
    void onAddClicked();
    void onDeleteClicked();

    SettingsControls& m_controls;
    QTableWidget* m_table;
    /// The folders in the order of the table's rows.
    QVector<Directory> m_directories;
};

} // namespace Ostrel
