/*
 * Fills a combo box with the review directories and keeps it in step with the recordings manager.
 * A choice by the user is passed to the manager, and a filter change that the manager reports
 * selects the matching entry. When the directories change, the list is built again and the
 * manager's current filter is selected.
 */
#include "application/recordings/filter_recordings_combo_box.h"

#include "application/engine/application.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/questions.h"
#include "common/common_qt/wheel_filter.h"

#include <QAbstractItemView>

namespace Ostrel {

FilterRecordingsComboBox::FilterRecordingsComboBox() {
    CommonQt::WheelFilter::install(this);
    setFocusPolicy(Qt::NoFocus);
    setToolTip("Filter recordings by review directory");
    setFont(QFont("TimesNewRoman", 10, QFont::Normal));
    view()->setFont(font());
    setSizeAdjustPolicy(AdjustToContents);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    refill();

    RecordingsManager* recordings = theApplication->recordingsManager();
    connect(recordings, &RecordingsManager::sigReviewDirsChanged, this, &FilterRecordingsComboBox::refill);
    connect(recordings, &RecordingsManager::sigReviewFilterChanged, this,
            &FilterRecordingsComboBox::selectFilter);
    // Qt emits `activated` only when the user chooses an entry. So `setCurrentIndex` in
    // `selectFilter` doesn't set the filter a second time.
    connect(this, qOverload<int>(&QComboBox::activated), this, [this, recordings] {
        const WaitCursor wait;
        recordings->setReviewFilter(currentData().toInt());
    });
}

QSize FilterRecordingsComboBox::minimumSizeHint() const {
    return {};
}

void FilterRecordingsComboBox::refill() {
    RecordingsManager& recordings = *theApplication->recordingsManager();
    clear();
    addItem("All Review Directories", -1);
    for (const auto& [path, directory] : recordings.reviewDirectories())
        addItem(path, directory.index);
    // The size hint depends on the longest text, so measure it after all entries have been added.
    setMaximumWidth(sizeHint().width());
    selectFilter(recordings.reviewFilterIndex());
}

void FilterRecordingsComboBox::selectFilter(int directory) {
    // If no entry has this index, `findData` returns -1 and the box shows no selection.
    setCurrentIndex(findData(directory));
}

} // namespace Ostrel
