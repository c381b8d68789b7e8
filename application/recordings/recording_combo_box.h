#pragma once

#include "application/engine/recording_info.h"

#include <QComboBox>

namespace Ostrel {

/// Chooses the recording that is open. It follows the recordings manager and tells it of a
/// choice. It lists the recordings of the filtered directory, the newest first, and always the
/// open one.
class RecordingComboBox : public QComboBox {
    Q_OBJECT

public:
    RecordingComboBox();

    /// Narrower than its texts, if need be.
    QSize minimumSizeHint() const override { return {}; }

    /// Empty: none.
    RecordingKey selectedRecording() const { return currentData().toString(); }
    /// The listed one that follows it by its key, else the one before it, else none.
    RecordingKey neighbor(const RecordingKey& key) const;

private:
    void refill();
    void showActive();
    void onActivated();
    void onAdded(const RecordingKey& key);
    void onDeleted(const RecordingKeySet& keys);
    void onFilterChanged(int directory);
};

} // namespace Ostrel
