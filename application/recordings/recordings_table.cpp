/*
 * Shows the manager's recordings as table rows and passes the user's edits back to the manager.
 * `fill` rebuilds all rows, and each name cell carries its recording's key as user data.
 * Selecting, highlighting and renaming find rows by this key, since sorting and refilling change
 * the row numbers. `m_isFilling` tells the table's own changes from those of the user, so that
 * only the latter lead through `onItemChanged` to `rename`.
 */
#include "application/recordings/recordings_table.h"

#include "application/engine/application.h"
#include "common/common_qt/qt_helper.h"

#include <QDir>
#include <QHeaderView>
#include <QScopedValueRollback>
#include <QScrollBar>

namespace Ostrel {

namespace {

// Sorts by the number of bytes in the user data. Compared as text, "2.5 MB" would come before
// "900.0 KB".
class SizeTableWidgetItem : public QTableWidgetItem {
public:
    explicit SizeTableWidgetItem(quint64 bytes) : QTableWidgetItem(RecordingsTable::sizeText(bytes)) {
        setData(Qt::UserRole, bytes);
    }
    bool operator<(const QTableWidgetItem& other) const override {
        return data(Qt::UserRole).toULongLong() < other.data(Qt::UserRole).toULongLong();
    }
};

} // namespace

QString RecordingsTable::sizeText(quint64 bytes) {
    const std::pair<double, const char*> units[] = {{1e9, "GB"}, {1e6, "MB"}, {1e3, "KB"}};
    // The units go from large to small, so the first one exceeded is used: 2,500,000 is not above
    // 1e9 but above 1e6, which gives "2.5 MB". Exactly 1000 bytes exceed no unit and are shown as
    // "1000 Bytes".
    for (const auto& [size, name] : units)
        if (bytes > size)
            return QString("%1 %2").arg(bytes / size, 0, 'f', 1).arg(name);
    return QString("%1 Bytes").arg(bytes);
}

RecordingsTable::RecordingsTable() : HorizontalScrollKeeper(0, 3) {
    setHorizontalHeaderLabels({"Name", "Size", "Location"});
    verticalHeader()->hide();
    setSelectionBehavior(SelectRows);
    setSelectionMode(ExtendedSelection);
    setTabKeyNavigation(false);
    // Typing letters doesn't start editing, because it searches for a recording.
    setEditTriggers(DoubleClicked | EditKeyPressed);
    setTextElideMode(Qt::ElideMiddle);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    setSortingEnabled(true);
    // Qt emits this signal for changes made by code too, such as a new font, so the flag has to
    // filter those out.
    connect(this, &QTableWidget::itemChanged, this, [this](const QTableWidgetItem* item) {
        if (!m_isFilling)
            onItemChanged(*item);
    });
    // Double-clicking the first column edits the name.
    connect(this, &QTableWidget::cellDoubleClicked, this, [this](int, int column) {
        if (column != Name)
            emit sigOpen();
    });
}

void RecordingsTable::fill(RecordingsManager& recordings) {
    // Removing the rows below loses both the scroll position and the selection, so they are
    // remembered here.
    const int position = verticalScrollBar()->value();
    RecordingKeySet selected = selectedKeys();
    // The new key is taken only once the manager knows it. Until then it stays in `m_renamed` for
    // a later fill, and the exchange makes sure that it is selected just once.
    if (recordings.containsRecording(m_renamed))
        selected.insert(std::exchange(m_renamed, {}));
    {
        const QScopedValueRollback filling(m_isFilling, true);
        // Otherwise, the table would be sorted again for each new item.
        setSortingEnabled(false);
        setRowCount(0);
        // A negative index means that no filter is set, so recordings from all directories are
        // shown.
        const int filter = recordings.reviewFilterIndex();
        std::vector<std::pair<RecordingKey, boost::shared_ptr<RecordingInfo>>> shown;
        for (const auto& [key, recording] : recordings.recordingMap())
            if (key != MEMORY_RECORDING_KEY && (filter < 0 || recording->directoryIndex == filter))
                shown.emplace_back(key, recording);
        setRowCount(int(shown.size()));
        for (int row = 0; row < rowCount(); ++row)
            addRow(row, shown[row].first, *shown[row].second);
        // This sorts the rows at once. It must come after the last `setItem`, as a row that moved
        // while it was being filled would get cells of another recording.
        setSortingEnabled(true);
    }
    markActive(recordings.activeRecordingKey());
    select(selected);
    // This comes last, because setting the current cell in `select` can scroll the table.
    verticalScrollBar()->setValue(position);
}

void RecordingsTable::select(const RecordingKeySet& keys) {
    QItemSelection rows;
    for (int row = 0; row < rowCount(); ++row)
        if (keys.contains(item(row, Name)->data(Qt::UserRole).toString()))
            rows.select(model()->index(row, Name), model()->index(row, Location));
    // The keys may belong to recordings that are no longer listed. Then the current cell stays as
    // it is.
    if (rows.isEmpty())
        return;
    // `NoUpdate` moves only the current cell, from which the keyboard continues. The selection
    // itself is added in the next step.
    selectionModel()->setCurrentIndex(rows.first().topLeft(), QItemSelectionModel::NoUpdate);
    selectionModel()->select(rows, QItemSelectionModel::Select);
}

// The row must already exist. The table takes ownership of the three items.
void RecordingsTable::addRow(int row, const RecordingKey& key, const RecordingInfo& recording) {
    auto* name = new QTableWidgetItem(recording.name);
    name->setData(Qt::UserRole, key);
    auto* size = new SizeTableWidgetItem(quint64(recording.size));
    auto* location = new QTableWidgetItem(QDir::toNativeSeparators(recording.path));
    location->setToolTip(CommonQt::plainToolTip(location->text()));
    for (QTableWidgetItem* item : std::initializer_list<QTableWidgetItem*>{size, location})
        item->setFlags(name->flags() & ~Qt::ItemIsEditable);
    setItem(row, Name, name);
    setItem(row, Size, size);
    setItem(row, Location, location);
}

RecordingKeySet RecordingsTable::keys() const {
    RecordingKeySet keys;
    for (int row = 0; row < rowCount(); ++row)
        keys.insert(item(row, Name)->data(Qt::UserRole).toString());
    return keys;
}

RecordingKeySet RecordingsTable::selectedKeys() const {
    RecordingKeySet keys;
    for (const QModelIndex& row : selectionModel()->selectedRows(Name))
        keys.insert(row.data(Qt::UserRole).toString());
    return keys;
}

// Also removes the highlighting of the previously active row, which is recognized by its own font.
// Other rows aren't touched. If no row has the key, nothing is highlighted afterwards.
void RecordingsTable::markActive(const RecordingKey& key) {
    const QScopedValueRollback filling(m_isFilling, true);
    QFont bold = font();
    bold.setBold(true);
    bold.setPointSize(12);
    for (int row = 0; row < rowCount(); ++row) {
        const bool isActive = item(row, Name)->data(Qt::UserRole).toString() == key;
        if (isActive || item(row, Name)->data(Qt::FontRole).isValid())
            for (int column = 0; column < columnCount(); ++column)
                item(row, column)->setData(Qt::FontRole, isActive ? QVariant(bold) : QVariant());
    }
    // The last column takes up the remaining width.
    horizontalHeader()->setStretchLastSection(false);
    // The bold font is wider and higher, so the sizes are measured after the fonts have been set.
    resizeColumnsToContents();
    horizontalHeader()->setStretchLastSection(true);
    resizeRowsToContents();
}

void RecordingsTable::rename(const RecordingKey& key, const QString& newName) {
    RecordingsManager& recordings = *theApplication->recordingsManager();
    // Set this first, because the table may be filled before `renameRecording` has opened the recording
    // again.
    m_renamed = newName.trimmed();
    // After a rejected name, a later fill must not select another recording that has this name as
    // its key.
    if (!recordings.renameRecording(key, newName))
        m_renamed.clear();
}

/// Called when the user has edited a name.
void RecordingsTable::onItemChanged(const QTableWidgetItem& item) {
    RecordingsManager& recordings = *theApplication->recordingsManager();
    // The key and the text are copied, because `rename` can cause the table to be filled again,
    // which deletes the item.
    const RecordingKey key = item.data(Qt::UserRole).toString();
    const QString newName = item.text();
    if (item.column() != Name || !recordings.containsRecording(key) ||
        newName == recordings.recordingName(key))
        return;
    rename(key, newName);
    // If the old key still exists, the cell gets the manager's name again in place of the typed
    // text.
    if (!recordings.containsRecording(key))
        return;
    // Search for the row, because the table may have been filled again in the meantime.
    const QScopedValueRollback filling(m_isFilling, true);
    for (int row = 0; row < rowCount(); ++row)
        if (RecordingsTable::item(row, Name)->data(Qt::UserRole).toString() == key)
            RecordingsTable::item(row, Name)->setText(recordings.recordingName(key));
}

} // namespace Ostrel
