#pragma once

#include "application/engine/library/recordings_manager.h"
#include "common/common_qt/horizontal_scroll_keeper.h"

#include <QTableWidget>

namespace Ostrel {

/// A row for each recording on the disk. Its name can be edited.
class RecordingsTable : public CommonQt::HorizontalScrollKeeper<QTableWidget> {
    Q_OBJECT

public:
    RecordingsTable();

    /// With those that the manager's filter lets pass. Who was selected stays so.
    void fill(RecordingsManager& recordings);
    /// The user is entering a name, which filling would throw away.
    bool isEditing() const { return state() == EditingState; }
    /// Of all rows.
    RecordingKeySet keys() const;
    RecordingKeySet selectedKeys() const;
    /// What the manager refuses it tells the user.
    void rename(const RecordingKey& key, const QString& newName);
    /// The open recording stands out.
    void markActive(const Ostrel::RecordingKey& key);

    /// "2.5 MB": what users see of a number of bytes.
    static QString sizeText(quint64 bytes);

signals:
    /// The selected one is to be opened.
    void sigOpen();

private:
    enum Column : int { Name, Size, Location };

    void addRow(int row, const RecordingKey& key, const RecordingInfo& recording);
    void onItemChanged(const QTableWidgetItem& item);
    void select(const RecordingKeySet& keys);

    /// It had another name when it was selected.
    RecordingKey m_renamed;
    /// The items' changes are not the user's.
    bool m_isFilling = false;
};

} // namespace Ostrel
