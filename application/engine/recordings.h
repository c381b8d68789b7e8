#pragma once

#include "application/engine/operations/frame_source.h"
#include "application/engine/recording_info.h"

#include <QObject>

#include <memory>

namespace Ostrel {

class MemoryFileSink;

/// Plays one stream of the recording under review. The first receiver starts it, the last one
/// to go stops it.
class Playback : public QObject, public FrameSource {
    Q_OBJECT

signals:
    /// It has come to its end, or could not go on. Emitted in the main thread; a receiver may
    /// delete the playback.
    void sigFinished(Ostrel::CameraKey camera);
};

/// The clock by which all streams of one review play.
class ReviewClock {
public:
    virtual ~ReviewClock() = default;

    /// Raises when the stream can't be played.
    virtual boost::shared_ptr<Playback>
    createPlayback(CameraKey camera, const Lumetra::ExportFilter::CameraDataHandle& stream) = 0;
    /// Returns how many cameras still play.
    virtual int removeCamera(CameraKey camera) = 0;
};

/// What the engine must know of the recordings that can be reviewed. The program installs an
/// implementation before it makes the managers, tests one of their own; this base has no
/// recording and forgets those it is given. Called in the main thread only.
class Recordings {
public:
    virtual ~Recordings() = default;

    static Recordings& instance();
    /// Null brings back the base.
    static void install(std::unique_ptr<Recordings> recordings);

    /// Empty when no recording is open for review.
    virtual RecordingKey activeRecordingKey();
    virtual boost::shared_ptr<RecordingInfo> activeRecordingInfo();

    /// Registers the recording in a folder, read through the sink that wrote it.
    virtual void addRecording(const QString& path, const boost::shared_ptr<FileSink>& reader, bool open,
                              int directoryIndex);
    virtual void addMemoryRecording(const boost::shared_ptr<MemoryFileSink>& recording,
                                    Common::Timestamp start, bool open);
    /// Asks before it drops the recording in memory; false when the user keeps it.
    virtual bool closeMemoryRecording();
    /// -1 when the folder is no review directory.
    virtual int reviewDirectoryIndex(const QString& folder);

    /// A new clock over the time line's selection. Raises when the time line has no range.
    virtual boost::shared_ptr<ReviewClock> createReviewClock(bool applyStartFromBeginning);
    /// Tells the time line whether a review runs.
    virtual void setReviewing(bool reviewing);
};

} // namespace Ostrel
