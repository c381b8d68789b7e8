#pragma once

#include "application/engine/settings.h"

#include <QWidget>

class QTableWidget;

namespace Ostrel {

class SettingsControls;

/// Says which folders are searched for recordings. Those that the program itself writes to are
/// always listed; others come and go.
class ReviewDirectoriesWidget : public QWidget {
    Q_OBJECT

public:
    explicit ReviewDirectoriesWidget(SettingsControls& controls);

private:
    /// The numbers are those of `ReviewSettings::directoryTypes`.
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
    /// As the table shows them.
    QVector<Directory> m_directories;
};

} // namespace Ostrel
