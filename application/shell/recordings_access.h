#pragma once

#include "application/engine/recordings.h"

namespace Ostrel {

/// What the engine knows of the recordings: the recordings manager's, reviewed by the control
/// window's time line.
class RecordingsAccess : public Recordings {
public:
    RecordingKey activeRecordingKey() override;
    boost::shared_ptr<RecordingInfo> activeRecordingInfo() override;

    void addRecording(const QString& path, const boost::shared_ptr<FileSink>& reader, bool open,
                      int directoryIndex) override;
    void addMemoryRecording(const boost::shared_ptr<MemoryFileSink>& recording, Common::Timestamp start,
                            bool open) override;
    bool closeMemoryRecording() override;
    int reviewDirectoryIndex(const QString& folder) override;

    boost::shared_ptr<ReviewClock> createReviewClock(bool applyStartFromBeginning) override;
    void setReviewing(bool reviewing) override;
};

} // namespace Ostrel
