#pragma once

#include <QStringList>
#include <QWidget>

#include <memory>

namespace CommonQt {

/// Shows the records of one or more log files in a table. The user can search and erase them, and open the
/// files in the desktop's own program. The files are read by `refresh`, and when the viewer becomes visible
/// again, because it keeps no records while it is hidden.
class LogViewer : public QWidget {
    Q_OBJECT

public:
    /// If there are at least two files, with a name for each, a column shows where a record comes from.
    /// `newIcons` is for programs whose icons have their newer file names.
    LogViewer(QStringList logFiles, QStringList sourceNames, bool newIcons);
    ~LogViewer() override;

    void refresh();

signals:
    void sigRefreshed();
    void sigCleared();

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    class Impl;
    const std::unique_ptr<Impl> m_impl;
};

} // namespace CommonQt
