#pragma once

#include "application/engine/library/recordings_manager.h"
#include "common/common_qt/horizontal_scroll_keeper.h"

#include <QTableWidget>

namespace Ostrel {

/// Lists the recordings on disk, with a row for each. The user can edit their names.
class RecordingsTable : public CommonQt::HorizontalScrollKeeper<QTableWidget> {
    Q_OBJECT

public:
    RecordingsTable();

    /// Fills the table with the recordings that match the manager's filter. Selected recordings stay
    /// selected.
    void fill(RecordingsManager& recordings);
    /// Returns true while the user is editing a name, which would be lost if the table were filled.
    bool isEditing() const { return state() == EditingState; }
    /// Returns the recordings in all rows.
    RecordingKeySet keys() const;
    RecordingKeySet selectedKeys() const;
    /// If the manager rejects the new name, it informs the user.
    void rename(const RecordingKey& key, const QString& newName);
    /// Highlights the open recording.
    void markActive(const Ostrel::RecordingKey& key);

    /// Formats a number of bytes for the user, such as "2.5 MB".
    static QString sizeText(quint64 bytes);

signals:
    /// Emitted when the user wants to open the selected recording.
    void sigOpen();

private:
    enum Column : int { Name, Size, Location };

    void addRow(int row, const RecordingKey& key, const RecordingInfo& recording);
    void onItemChanged(const QTableWidgetItem& item);
    void select(const RecordingKeySet& keys);

    /// The new key of a recording that has just been renamed. The next `fill` selects it, because it was
    /// selected under its old key.
    RecordingKey m_renamed;
    /// True while the table is being filled, because changes to its items then don't come from the user.
    bool m_isFilling = false;
};

} // namespace Ostrel
