#pragma once

#include "application/engine/operations/camera.h"
#include "application/engine/operations/finished_recording.h"
#include "application/engine/questions.h"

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

/// The operation manager's part that records: a recorder for each chosen format and, while a
/// recording runs, a `Record` with each. The main thread's own.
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
    const QVector<boost::shared_ptr<FileSink>>& recorders() const { return m_recorders; }
    void clearRecorders() { m_recorders.clear(); }

private:
    void createRecorders();
    /// Ends the live acquisition of those that acquire.
    void interrupt(std::set<CameraKey> cameras);
    std::vector<std::string> createRecords();
    void announceStart();
    void giveUpStart();
    void end(bool abort);
    void finishWhenWritten();
    void finish();
    void restart();

    void onTick();
    void showFrameCounts();
    void showProgress();

    OperationManager& m_manager;
    LiveCameras& m_live;
    QVector<FileSink::Settings> m_formats;
    /// For the usable formats, in their order.
    QVector<boost::shared_ptr<FileSink>> m_recorders;

    /// One for each format; none: no recording runs.
    Records m_records;
    std::map<CameraKey, CameraHandle> m_cameras;
    bool m_isInMemory = false;
    int m_eventCount = 0;
    bool m_isStopping = false;
    /// Another recording follows this one.
    bool m_restarts = false;
    /// Since the start, or since it was stopped.
    QElapsedTimer m_elapsed;
    /// Runs as long as the recording.
    QTimer m_tick;
    struct FrameCounts;
    const std::unique_ptr<FrameCounts> m_frameCounts;
    /// Once the writing has taken long enough to be shown.
    std::shared_ptr<Questions::Progress> m_progress;
};

} // namespace Ostrel
