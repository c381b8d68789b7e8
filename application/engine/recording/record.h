#pragma once

#include "application/engine/cameras/frame_source.h"
#include "application/engine/recording/file_sink.h"

#include <boost/shared_ptr.hpp>

#include <QObject>

#include <memory>
#include <set>

namespace Ostrel {

/// Records a set of cameras in one format. Frames arrive on the acquisition threads, and a thread of this
/// object writes them.
///
/// Between these threads is a `RecordQueue`. It grows while the drive is slow, until the memory limit is
/// reached, but may always use 1% of the computer's memory. In memory mode, it keeps the latest frames
/// instead. When the recording stops, they are written to the drive or kept for review.
///
/// Owned by `RecordingControl`, then by the `RecordingFinisher`. A recording that stays in memory is owned by
/// the `MemoryFileSink` that reads it. Main thread only, unless a function says otherwise. A lock protects
/// what the threads share. It is never held while writing to a file or removing a receiver.
class Record : public QObject, public NotifyCameraFrame {
    Q_OBJECT

public:
    /// The current settings decide whether this is a recording in memory. The memory limits, and what happens
    /// to a recording in memory when it stops, may still be changed later. Starts `sink`, unless in memory
    /// mode, and propagates its exceptions.
    Record(const RecordedCameras& cameras, const boost::shared_ptr<FileSink>& sink,
           Common::Timestamp startTime);
    /// Closes, when nobody has.
    ~Record() override;

    /// Becomes a receiver of one of its cameras, once; not after `stop`.
    void attach(CameraKey camera, const boost::shared_ptr<FrameSource>& source);
    bool notifyFrame(CameraFrame::Handle frame) override;
    /// Pauses those of its cameras that record and resumes those that are paused; returns them.
    /// It stays a receiver and lets the frames of a pause pass: without a receiver the driver
    /// would keep them and hand them over afterwards.
    std::set<CameraKey> togglePause(const std::set<CameraKey>& cameras);
    /// Receives no more and writes what is queued; `abort` drops it.
    void stop(bool abort);
    /// Ends the recording thread: only then may a recording be renamed and read. Reports dropped
    /// frames. Wait until it is finished: what is still queued now is lost.
    void close();
    /// In place of `close`, for one whose drive doesn't answer. It must live on: its thread still uses it.
    void abandon();

    bool isInMemory() const;
    /// It has taken a frame of its own: no earlier one, nor one of a pause.
    bool hasBegun() const;
    /// Those that it is attached to.
    std::set<CameraKey> cameras() const;
    /// In memory mode it keeps them, until the frames are written out or for their review.
    bool addEventMarker(std::uint64_t time, const QString& text);
    /// Until it is taken back, the files aren't closed, unless the recording is aborted: a marker may
    /// still come.
    void keepOpen(bool isKeptOpen);
    const boost::shared_ptr<FileSink>& sink() const;
    /// Where it writes; empty while nothing has gone to disk.
    QString recordingPath() const;
    Common::Timestamp startTime() const;
    int queuedFrames() const;
    int framesAtStop() const;
    /// Nothing of it lies on a drive. Known when it has finished.
    bool isEmpty() const;
    /// It writes nothing more, and its files are closed.
    bool isFinished() const;
    /// It couldn't write, and has ended itself.
    bool hasFailed() const;
    /// The same with the first frame of a camera: the format can't take its pictures.
    bool failedToBegin() const;
    /// Its files couldn't be completed: their drive may be gone.
    bool isIncomplete() const;
    /// It has finished with frames in memory that are nowhere else: as the settings asked, or
    /// because they couldn't be written out, which may show as late as at the close. They are to be
    /// opened for review. A recording in memory that writes out keeps all its frames until then.
    bool keepsFrames() const;

    /// Whether memory use is below the settings' limit. Without `force` a memory recording, which
    /// makes room for itself, isn't checked. The percentage may be null. From any thread.
    static bool checkMemoryLimit(bool force, double* usedPercent);

    // The frames that it keeps, each camera's numbered from 0. From any thread.

    void prepareForReading();
    /// Those since the first frame.
    Lumetra::ExportFilter::EventMarkers eventMarkers() const;
    std::uint64_t frameCount(CameraKey camera) const;
    Lumetra::ExportFilter::CameraDataList memoryCameraData() const;
    /// Number -1 stands for the frame after the one read or found last.
    Common::FrameHandle memoryFrame(CameraKey camera, std::uint64_t frameNumber);
    bool memoryFrameTime(CameraKey camera, std::uint64_t frameNumber, Common::Timestamp* time);
    /// The last frame at or before the time, else the first.
    bool memoryFrameNumberAtTime(CameraKey camera, Common::Timestamp time, std::uint64_t* frameNumber,
                                 Common::Timestamp* frameTime);

signals:
    /// It has failed. Unless it couldn't begin, the whole recording is to end.
    void sigRequestStop();
    /// Emitted once, when the last queued frame is written or dropped and the files are closed.
    /// Like the one above it may come from the recording thread: connect it queued.
    void sigFinished();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
