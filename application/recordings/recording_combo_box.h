#pragma once

#include "application/engine/recording_info.h"

#include <QComboBox>

namespace Ostrel {

/// Selects the recording that is open. Lists the recordings in the selected review directory, the newest
/// first, and always includes the open one. When the user selects another recording, it is opened by the
/// recordings manager.
class RecordingComboBox : public QComboBox {
    Q_OBJECT

public:
    RecordingComboBox();

    /// The box can be narrower than its texts.
    QSize minimumSizeHint() const override { return {}; }

    /// Returns an empty key if no recording is selected.
    RecordingKey selectedRecording() const { return currentData().toString(); }
    /// Returns the next listed recording by key, or the previous one if `key` is the last. Null if there is
    /// no other.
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
