#pragma once

#include <QStringList>
#include <QWidget>

#include <memory>

namespace CommonQt {

/// The records of one or more log files as a table, to be searched, erased and opened in the
/// desktop's own program. Reads the files at `refresh`, and when it comes back into sight: hidden
/// it keeps no records.
class LogViewer : public QWidget {
    Q_OBJECT

public:
    /// With as many names as files, two at least, a column tells where a record comes from.
    /// `newIcons` is for programs that have the icons under their newer names.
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
