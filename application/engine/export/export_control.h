#pragma once

#include "application/engine/export/export.h"
#include "application/engine/recording_info.h"

#include <QTimer>

#include <future>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace Ostrel {

class OperationManager;

/// Exports recordings, as a part of the `OperationManager`. Main thread only.
///
/// If the format supports several cameras, all cameras of a request are exported at once, otherwise one after
/// the other. At the end, a background thread waits until a slow drive has stored everything.
///
/// If an export hasn't ended `fileCloseTimeout` after it was canceled, it is abandoned. Its threads may still
/// be using the format's filter, so the next export needs a new one.
class ExportControl {
public:
    explicit ExportControl(OperationManager& manager);
    ExportControl(const ExportControl&) = delete;
    ExportControl& operator=(const ExportControl&) = delete;

    /// Key 0 stands for any camera, including those that are waiting to be exported.
    bool isExporting(CameraKey camera) const;
    /// Returns null if the camera isn't being exported.
    boost::shared_ptr<Export> source(CameraKey camera) const;

    /// See `OperationManager::startExport`.
    void start(const ExportSettingsHandle& request);
    /// See `OperationManager::stopExport`.
    void stop();
    /// Returns true while an export is opening its files, or discarding them after a failure. Events are
    /// processed in the meantime. Code that runs in such an event must not wait for the export to end,
    /// because the export can't continue until that code returns.
    bool isOpeningFiles() const { return m_isOpening; }
    /// See `OperationManager::exportProgress`.
    void frameRange(CameraKey camera, std::uint64_t* first, std::uint64_t* last) const;
    // These describe the last request.
    bool hasFailed() const { return m_hasFailed; }
    bool isCanceled() const { return m_isCanceled; }

private:
    using Streams = std::vector<Lumetra::ExportFilter::CameraDataHandle>;

    void startNext();
    Streams takeNext();
    void openOutputs(const Streams& streams);
    void addEventMarkers();
    void create(const Lumetra::ExportFilter::CameraDataHandle& stream, int instance);
    void onFinished(CameraKey camera, Export::Outcome outcome);
    void closeUnusedOutputs();
    void startCompletingFiles();
    void onClosed();
    void abandonExports();
    void finish();
    void release();

    OperationManager& m_manager;
    /// The request that is being carried out, and its recording.
    ExportSettingsHandle m_request;
    boost::shared_ptr<RecordingInfo> m_recording;
    /// Cameras of the request that are waiting to be exported.
    std::set<CameraKey> m_waiting;
    std::map<CameraKey, boost::shared_ptr<Export>> m_exports;
    bool m_hasFailed = false;
    bool m_isCanceled = false;
    /// True if a camera couldn't be exported or some of its frames were skipped. The other cameras continue.
    bool m_isIncomplete = false;
    bool m_isOpening = false;
    /// Completes the files. The result is an error message, or an empty string on success.
    std::future<std::string> m_closing;
    QTimer m_closePollTimer;
    /// Started when the export is canceled.
    QTimer m_abandonTimer;
};

} // namespace Ostrel
