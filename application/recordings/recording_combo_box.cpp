/*
 * Keeps a combo box in step with the recordings manager: its signals rebuild, add or remove items,
 * and a choice by the user is passed back to it. Item 0 is a fixed text without data, which reads
 * as an empty key; the other items carry their recording's key as data, by which they are found
 * again. The current item follows the manager's active key through showActive(), even after a
 * choice by the user, so the box has no record of its own of what is open.
 */
#include "application/recordings/recording_combo_box.h"

#include "application/engine/application.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/questions.h"
#include "common/common_qt/wheel_filter.h"
#include "common/system/raise.h"

#include <QAbstractItemView>

namespace Ostrel {

namespace {

RecordingsManager& manager() {
    return *theApplication->recordingsManager();
}

} // namespace

RecordingComboBox::RecordingComboBox() {
    CommonQt::WheelFilter::install(this);
    setFocusPolicy(Qt::NoFocus);
    setToolTip("Selected Recording");
    setFont(QFont("TimesNewRoman", 10, QFont::Normal));
    view()->setFont(font());
    setSizeAdjustPolicy(AdjustToContents);
    // This already asks the manager, so the application and its recordings manager must exist
    // before the box is built.
    refill();

    const RecordingsManager* recordings = &manager();
    connect(recordings, &RecordingsManager::sigRecordingMapChanged, this, &RecordingComboBox::refill);
    connect(recordings, &RecordingsManager::sigActiveRecordingChanged, this, &RecordingComboBox::showActive);
    connect(recordings, &RecordingsManager::sigRecordingAdded, this, &RecordingComboBox::onAdded);
    connect(recordings, &RecordingsManager::sigRecordingsDeleted, this, &RecordingComboBox::onDeleted);
    connect(recordings, &RecordingsManager::sigReviewFilterChanged, this,
            &RecordingComboBox::onFilterChanged);
    // Qt emits activated() for a choice by the user and not for setCurrentIndex(), so showActive()
    // can't set off onActivated() again.
    connect(this, qOverload<int>(&QComboBox::activated), this, &RecordingComboBox::onActivated);
}

void RecordingComboBox::refill() {
    RecordingsManager& recordings = manager();
    const int directory = recordings.reviewFilterIndex();
    clear();
    addItem("No Selected Recording");
    const RecordingsManager::RecordingMap& all = recordings.recordingMap();
    // The map is sorted by key and read from its end: keys a, b, c become items 3, 2, 1.
    for (auto recording = all.rbegin(); recording != all.rend(); ++recording)
        if (directory < 0 || recording->second->directoryIndex == directory)
            addItem(recording->second->name, recording->first);
    // After clear(), the first item added becomes the current one, so the active recording must be
    // selected again.
    showActive();
}

// An empty or unknown key selects item 0. A known key that isn't listed, because the filter left
// it out, gives -1 from findData() and gets an item at the end: with three items, count() is 3,
// which is the index of the new one.
void RecordingComboBox::showActive() {
    const RecordingKey key = manager().activeRecordingKey();
    int item = manager().containsRecording(key) ? findData(key) : 0;
    if (item < 0) {
        item = count();
        addItem(manager().recordingName(key), key);
    }
    setCurrentIndex(item);
}

void RecordingComboBox::onActivated() {
    const WaitCursor wait;
    // The key is copied before the manager is called, because a refill in answer to its signals
    // would change the current item.
    const RecordingKey key = selectedRecording();
    if (key.isEmpty())
        manager().closeActiveRecording();
    else
        manager().openRecording(key);
    // Show the recording that is open now, because the selected one may not have been opened.
    showActive();
}

void RecordingComboBox::onAdded(const RecordingKey& key) {
    // Position 1 is directly below the fixed item, where refill() puts the highest key.
    if (manager().containsRecording(key))
        insertItem(1, manager().recordingName(key), key);
    else
        Common::report(Common::Log::Warning,
                       "Bottom pane told that recording added with non-existent key: " + key.toStdString());
}

void RecordingComboBox::onDeleted(const RecordingKeySet& keys) {
    for (const RecordingKey& key : keys)
        if (const int item = findData(key); item >= 0)
            removeItem(item);
    // Qt picks another current item when the current one is removed, which may not be the active
    // recording.
    showActive();
}

void RecordingComboBox::onFilterChanged(int directory) {
    const auto active = manager().activeRecordingInfo();
    // A negative directory lists everything, so nothing needs closing. With the active recording
    // in directory 2, a change to 1 closes it, and a change to -1 doesn't. Closing comes before
    // refill(), which would otherwise list the recording again through showActive().
    if (active && directory >= 0 && active->directoryIndex != directory)
        manager().closeActiveRecording();
    refill();
}

RecordingKey RecordingComboBox::neighbor(const RecordingKey& key) const {
    const auto isListed = [this](const RecordingKey& other) { return findData(other) >= 0; };
    // Steps in the manager's order and passes over keys that the box doesn't list. A null key ends
    // each walk, and is the result if neither finds a listed one.
    RecordingKey other = manager().nextRecording(key);
    while (!other.isNull() && !isListed(other))
        other = manager().nextRecording(other);
    if (!other.isNull())
        return other;
    other = manager().previousRecording(key);
    while (!other.isNull() && !isListed(other))
        other = manager().previousRecording(other);
    return other;
}

} // namespace Ostrel
