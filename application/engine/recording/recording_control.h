#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/recording/frame_relay.h"
#include "application/engine/recording/write_out.h"

#include <QElapsedTimer>
#include <QTimer>
#include <QVector>

#include <memory>
#include <set>
#include <string>
#include <vector>

namespace Ostrel {

class LiveCameras;
class OperationManager;

/// The operation manager's part that records: while a recording runs, a `Record` with a recorder of
/// its own for each chosen format. The main thread's own.
///
/// A recording ends so: `stop` gives its `Record`s to the `WriteOut`, from which they come back for the
/// registry. With automatic restart `renew` first has the next recording take over the cameras.
class RecordingControl {
public:
    RecordingControl(OperationManager& manager, LiveCameras& live);
    ~RecordingControl();
    RecordingControl(const RecordingControl&) = delete;
    RecordingControl& operator=(const RecordingControl&) = delete;

    /// Camera 0 stands for any. A recording runs until all its frames are written.
    bool isRecording(CameraKey camera) const;
    /// As `OperationManager::startRecording`.
    void start();
    /// Returns while frames are still being written; `abort` drops those.
    void stop(bool abort);
    /// Takes the frames of those of these cameras that it records, also when their acquisition was made anew.
    void attach(const std::set<CameraKey>& cameras);
    void togglePause(const std::set<CameraKey>& cameras);
    void addEvent();
    int eventCount() const { return m_eventCount; }
    /// None while no recording takes frames.
    std::optional<Common::Timestamp> startTime() const;

    /// Opens other formats when they are chosen.
    void followSettings();
    /// Those of the chosen formats that can be used, in their order, opened for their settings. They record
    /// nothing.
    const QVector<boost::shared_ptr<FileSink>>& openFormats() const { return m_openFormats; }
    void closeFormats() { m_openFormats.clear(); }

private:
    void reopenFormats();
    /// Ends the live acquisition of those that acquire.
    void interrupt(std::set<CameraKey> cameras);
    struct Start {
        Records records;
        /// Which formats can't record, and why.
        std::vector<std::string> refusals;
    };
    Start createRecords();
    boost::shared_ptr<Record> createRecord(const boost::shared_ptr<FileSink>& format,
                                           Common::Timestamp startTime);
    void take(const Records& records);
    void announceStart();
    void giveUpStart();
    void startLater();

    void addEvent(const Records& records, Common::Timestamp time, const QString& name);

    void renew();
    void endHandOver();

    void onFailure(const boost::shared_ptr<Record>& record);
    QString backlog() const;
    void onWritten(const Records& records, bool isLast);
    void finish(const Records& records);

    void onTick();
    void showFrameCounts();

    OperationManager& m_manager;
    LiveCameras& m_live;
    QVector<FileSink::Settings> m_formats;
    QVector<boost::shared_ptr<FileSink>> m_openFormats;

    /// One for each format; none: no recording takes frames.
    Records m_records;
    /// The one before, while the next recording takes over the cameras.
    Records m_former;
    /// Until all is written.
    std::map<CameraKey, CameraHandle> m_cameras;
    std::map<CameraKey, boost::shared_ptr<FrameRelay>> m_relays;
    WriteOut m_writeOut;
    bool m_isInMemory = false;
    int m_eventCount = 0;
    QElapsedTimer m_sinceStart;
    /// Since the next recording was offered the cameras.
    QElapsedTimer m_handOver;
    /// Since the next recording couldn't begin; invalid when it could.
    QElapsedTimer m_refused;
    /// Runs as long as the recording.
    QTimer m_tick;
    struct FrameCounts;
    std::unique_ptr<FrameCounts> m_frameCounts;
};

} // namespace Ostrel
