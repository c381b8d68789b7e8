#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/questions.h"
#include "application/engine/recording/finished_recording.h"
#include "application/engine/recording/frame_relay.h"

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
/// A recording ends so: `end` stops its `Record`s, each tells when all is written, `finish` hands them
/// over to the registry. With automatic restart `renew` first has the next recording take over the
/// cameras; the former one is written out beside it. A drive that doesn't answer keeps its `Record`, once
/// the user has given it up, which is handed over should it finish after all.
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

    /// Makes new recorders when other formats are chosen.
    void followSettings();
    /// For the settings of the usable formats, in their order. They record nothing themselves.
    const QVector<boost::shared_ptr<FileSink>>& recorders() const { return m_recorders; }
    void clearRecorders() { m_recorders.clear(); }

private:
    void createRecorders();
    /// Ends the live acquisition of those that acquire.
    void interrupt(std::set<CameraKey> cameras);
    struct Start {
        Records records;
        /// Which formats can't record, and why.
        std::vector<std::string> refusals;
    };
    Start createRecords();
    boost::shared_ptr<Record> createRecord(const boost::shared_ptr<FileSink>& recorder,
                                           Common::Timestamp startTime);
    void take(const Records& records);
    void announceStart();
    void giveUpStart();
    void startLater();

    void renew();
    void endHandOver();

    void onFailure(const boost::shared_ptr<Record>& record);
    bool isDone(const Records& records) const;
    Records unwritten() const;
    void leaveBehind();
    void onFinished(const boost::shared_ptr<Record>& record);
    void handOverFormer(const Records& records);
    void finishWhenWritten();
    Records close(Records records);
    void finish();

    void onTick();
    void showFrameCounts();
    void showProgress();

    OperationManager& m_manager;
    LiveCameras& m_live;
    QVector<FileSink::Settings> m_formats;
    QVector<boost::shared_ptr<FileSink>> m_recorders;

    /// One for each format; none: no recording runs.
    Records m_records;
    /// Those that an automatic restart has ended, until they are written.
    std::vector<Records> m_former;
    std::map<CameraKey, CameraHandle> m_cameras;
    std::map<CameraKey, boost::shared_ptr<FrameRelay>> m_relays;
    bool m_isInMemory = false;
    int m_eventCount = 0;
    bool m_isStopping = false;
    /// While the name of an event is asked for, its recording doesn't end.
    bool m_isNaming = false;
    /// Since the start, or since it was stopped.
    QElapsedTimer m_elapsed;
    /// Since the next recording was offered the cameras; invalid when it has them all.
    QElapsedTimer m_handOver;
    /// Since the next recording couldn't begin; invalid when it could.
    QElapsedTimer m_refused;
    /// Since the user gave up what isn't written.
    QElapsedTimer m_givenUp;
    /// On drives that don't answer. Nobody touches them, nor their files, unless they are written after all.
    std::set<boost::shared_ptr<Record>> m_lost;
    /// Runs as long as the recording.
    QTimer m_tick;
    struct FrameCounts;
    std::unique_ptr<FrameCounts> m_frameCounts;
    /// Once the writing has taken long enough to be shown.
    std::shared_ptr<Questions::Progress> m_progress;
};

} // namespace Ostrel
