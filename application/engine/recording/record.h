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
    /// Calls `close`, unless it was called before.
    ~Record() override;

    /// Starts receiving frames from a camera. Does nothing if the camera is already attached, or after
    /// `stop`.
    void attach(CameraKey camera, const boost::shared_ptr<FrameSource>& source);
    bool notifyFrame(CameraFrame::Handle frame) override;
    /// Pauses those of these cameras that are being recorded, resumes those that are paused, and returns
    /// both. Frames are still received during a pause, but not recorded. Otherwise, the driver would keep
    /// them and deliver them afterwards.
    std::set<CameraKey> togglePause(const std::set<CameraKey>& cameras);
    /// Stops receiving frames. Writes the queued frames or, with `abort`, discards them.
    void stop(bool abort);
    /// Ends the recording thread and reports dropped frames. The recording can't be renamed or read before
    /// that. Don't call this until the recording has finished, because frames that are still queued are lost.
    void close();
    /// Replaces `close` if the drive doesn't respond. This object must never be destroyed after that, because
    /// its thread still uses it.
    void abandon();

    bool isInMemory() const;
    /// Returns true if a frame was recorded. Frames from before the recording or from a pause don't count.
    bool hasBegun() const;
    /// Returns the cameras that were attached.
    std::set<CameraKey> cameras() const;
    /// Returns false if the marker can't be stored. In memory mode, markers are kept until the frames are
    /// written to the drive, or for the review.
    bool addEventMarker(std::uint64_t time, const QString& text);
    /// While this is set, the files aren't closed, because an event marker may still be added. If the
    /// recording is aborted, they are closed anyway.
    void keepOpen(bool isKeptOpen);
    const boost::shared_ptr<FileSink>& sink() const;
    /// Returns the folder to which frames are written. Empty if nothing has been written to a drive yet.
    QString recordingPath() const;
    Common::Timestamp startTime() const;
    int queuedFrames() const;
    int framesAtStop() const;
    /// Returns true if there are no files on a drive. Only valid after the recording has finished.
    bool isEmpty() const;
    /// Returns true if nothing more will be written and the files are closed.
    bool isFinished() const;
    /// Returns true if the recording has ended because frames couldn't be written.
    bool hasFailed() const;
    /// Returns true if writing failed with the first frame of a camera, because the format can't store its
    /// images.
    bool failedToBegin() const;
    /// Returns true if the files couldn't be completed, for example because their drive is disconnected.
    bool isIncomplete() const;
    /// Returns true if the recording has finished, but its frames exist only in memory. Either the settings
    /// say so, or the frames couldn't be written to the drive. Such frames should be opened for review. A
    /// recording in memory keeps all its frames until the files are closed, because an error may not appear
    /// before that.
    bool keepsFrames() const;

    /// Returns true if less memory is in use than the settings allow. Recordings in memory are only checked
    /// if `force` is true, because they remove old frames by themselves. `usedPercent` may be null.
    /// Thread-safe.
    static bool checkMemoryLimit(bool force, double* usedPercent);

    // Reading the frames kept in memory. Each camera's frames are numbered from 0. These functions are
    // thread-safe.

    void prepareForReading();
    /// Returns the event markers that belong to these frames.
    Lumetra::ExportFilter::EventMarkers eventMarkers() const;
    std::uint64_t frameCount(CameraKey camera) const;
    Lumetra::ExportFilter::CameraDataList memoryCameraData() const;
    /// If `frameNumber` is -1, returns the frame after the last one that was read or found.
    Common::FrameHandle memoryFrame(CameraKey camera, std::uint64_t frameNumber);
    bool memoryFrameTime(CameraKey camera, std::uint64_t frameNumber, Common::Timestamp* time);
    /// Finds the last frame at or before `time`, or the first frame if there is none.
    bool memoryFrameNumberAtTime(CameraKey camera, Common::Timestamp time, std::uint64_t* frameNumber,
                                 Common::Timestamp* frameTime);

signals:
    /// Emitted when frames can't be written. The whole recording must then end, unless `failedToBegin`
    /// returns true.
    void sigRequestStop();
    /// Emitted once, when the last queued frame has been written or discarded and the files are closed. Both
    /// signals may be emitted on the recording thread, so use queued connections.
    void sigFinished();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
