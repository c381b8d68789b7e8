#include "application/engine/export/export_control.h"

#include "application/engine/application.h"
#include "application/engine/blocking_work.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/displays.h"
#include "application/engine/export/export_file_names.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/status_messages.h"
#include "common/system/file.h"

#include <boost/make_shared.hpp>

#include <QFileInfo>
#include <QScopedValueRollback>
#include <QThread>

namespace Ostrel {

namespace {

const QString openingText = QStringLiteral("Opening the export's files");

} // namespace

ExportControl::ExportControl(OperationManager& manager) : m_manager(manager) {
    QObject::connect(&m_closePollTimer, &QTimer::timeout, [this] { onClosed(); });
    m_abandonTimer.setSingleShot(true);
    m_abandonTimer.setInterval(fileCloseTimeout);
    QObject::connect(&m_abandonTimer, &QTimer::timeout, [this] { abandonExports(); });
}

bool ExportControl::isExporting(CameraKey camera) const {
    return camera == 0 ? m_request != nullptr : m_exports.count(camera) > 0;
}

boost::shared_ptr<Export> ExportControl::source(CameraKey camera) const {
    const auto found = m_exports.find(camera);
    return found == m_exports.end() ? nullptr : found->second;
}

void ExportControl::frameRange(CameraKey camera, std::uint64_t* first, std::uint64_t* last) const {
    const boost::shared_ptr<Export> running = source(camera);
    *first = running ? running->firstFrame() : 0;
    *last = running ? running->lastFrame() : 0;
}

// A request

void ExportControl::start(const ExportSettingsHandle& request) {
    if (m_request)
        Common::raise("Export already in progress");
    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    if (!recording)
        Common::raiseUnlogged("No recording is selected");
    if (!recording->cameraData || recording->cameraData->empty())
        Common::raiseUnlogged("The selected recording has no cameras");
    std::set<CameraKey> cameras;
    for (const auto& stream : *recording->cameraData)
        if (stream->frameCount > 0 && request->cameras.count(reviewCameraKey(*stream)) > 0)
            cameras.insert(reviewCameraKey(*stream));
    if (cameras.empty())
        Common::raiseUnlogged("The selected cameras have no frames");

    if (request->stopTime.ticks() && request->startTime > request->stopTime)
        Common::raiseUnlogged("The start time is later than the stop time");

    Displays::instance().showAllCameras();
    m_request = request;
    m_recording = recording;
    m_waiting = cameras;
    m_hasFailed = m_isCanceled = m_isIncomplete = false;
    request->filter->resetOverwriteAnswers();
    QObject::connect(request->filter.get(), &ExportFilterWrapper::sigCancel, &m_manager, [this] { stop(); });
    try {
        startNext();
    } catch (...) {
        const QScopedValueRollback opening(m_isOpening, true);
        closeUnusedOutputs(); // processes events, too
        release();
        throw;
    }
    if (m_exports.empty())
        finish();
}

void ExportControl::stop() {
    if (!m_request)
        return;
    m_isCanceled = true;
    if (!m_abandonTimer.isActive())
        m_abandonTimer.start();
    m_waiting.clear();
    for (const auto& [key, running] : m_exports)
        running->stop();
}

/// Abandons the exports because their drive doesn't respond. Threads that are still waiting for it keep
/// everything they use.
void ExportControl::abandonExports() {
    // While files are being opened, the user can cancel that in a dialog.
    if (m_isOpening) {
        m_abandonTimer.start();
        return;
    }
    showMessage(Common::Log::Error, Common::text("The last export to \"", m_request->folder.toStdString(),
                                                 "\" isn't complete yet: a drive doesn't answer."));
    m_closePollTimer.stop();
    auto abandoned = std::exchange(m_exports, {});
    for (auto& [camera, running] : abandoned) {
        running->abort();
        destroyInBackground(std::move(running));
    }
    release();
    for (const auto& [camera, running] : abandoned)
        emit m_manager.sigStopOperation(Operation::Export, camera);
    emit m_manager.sigStopOperation(Operation::Export, 0);
}

void ExportControl::finish() {
    m_hasFailed = m_hasFailed || m_isIncomplete;
    const QString path = ExportFilterManager::isNativeFormat(m_request->filter->label())
                             ? nativeExportPath(*m_request, *m_recording)
                             : QString();
    release();
    if (!path.isEmpty())
        theApplication->recordingsManager()->addExport(path);
    emit m_manager.sigStopOperation(Operation::Export, 0);
}

void ExportControl::release() {
    m_waiting.clear();
    m_abandonTimer.stop();
    m_request->filter->disconnect(&m_manager);
    m_request.reset();
    m_recording.reset();
}

// The cameras of a request

/// Starts the next exports. Returns once one is running or no camera is left.
void ExportControl::startNext() {
    const QScopedValueRollback opening(m_isOpening, true);
    while (m_exports.empty() && !m_waiting.empty()) {
        const Streams streams = takeNext();
        openOutputs(streams);
        for (std::size_t i = 0; i < streams.size() && !m_isCanceled; ++i)
            create(streams[i], int(i));
        if (m_exports.empty())
            closeUnusedOutputs();
    }
    // A slot connected to `sigStartOperation` may process events, and another export may end in the meantime.
    // So use a copy of the map.
    for (const auto& [key, created] : std::map(m_exports)) {
        emit m_manager.sigStartOperation(Operation::Export, key);
        created->start();
    }
}

ExportControl::Streams ExportControl::takeNext() {
    const bool takesAll = m_request->filter->capabilities() & Lumetra::ExportFilter::MultipleCameras;
    Streams streams;
    for (const auto& stream : *m_recording->cameraData)
        if ((takesAll || streams.empty()) && m_waiting.erase(reviewCameraKey(*stream)) > 0)
            streams.push_back(stream);
    return streams;
}

/// Prepares the outputs. The index of a stream in the list is the number of its output. The native format
/// writes all cameras to one file, and creates that file here.
void ExportControl::openOutputs(const Streams& streams) {
    const ExportFilterWrapper::Handle filter = m_request->filter;
    const bool isNative = ExportFilterManager::isNativeFormat(filter->label());
    std::vector<ExportFilterWrapper::Stream> outputs;
    for (const auto& stream : streams) {
        const CameraHandle camera = theApplication->cameraManager()->reviewCamera(reviewCameraKey(*stream));
        // In a recording in memory, the camera's data type may have changed before the exported part.
        const bool mayDiffer = isNative && m_recording->reader->format() == FileSink::memoryFormat;
        const Common::FrameHandle first =
            mayDiffer ? camera->readFrameAtTime(m_request->startTime, false) : nullptr;
        // Other formats get decompressed frames.
        outputs.push_back({camera->name(),
                           first ? first->getDataType() : camera->dataType(false),
                           camera->exportConversion(),
                           isNative ? stream->compression : nullptr,
                           {std::uint64_t(stream->firstTime.ticks()), std::uint64_t(stream->lastTime.ticks()),
                            stream->frameCount}});
    }

    const QString path = nativeExportPath(*m_request, *m_recording);
    const std::optional<bool> isOpen = runWithProgress(openingText, [=, exported = m_recording->path] {
        if (isNative) {
            const QString existing = QFileInfo(path).canonicalFilePath();
            if (!existing.isEmpty() && existing == QFileInfo(exported).canonicalFilePath())
                Common::raiseUnlogged(
                    "The recording can't be exported into its own file. Choose another folder.");
            if (!filter->addInstance(path, false, 0))
                return false;
        }
        if (!filter->createInstances(path, outputs))
            Common::raiseUnlogged("Export failed to start. Check the log for more details.");
        return true;
    });
    if (!isOpen.value_or(false))
        stop();
    else if (filter->supportsEventMarkers())
        addEventMarkers();
}

/// Adds the event markers within the exported time. They matter because exporting is the only way to save a
/// recording in memory.
void ExportControl::addEventMarkers() {
    for (const auto& [time, name] : m_recording->events)
        if (time >= m_request->startTime && (!m_request->stopTime.ticks() || time <= m_request->stopTime))
            m_request->filter->addEventMarker(std::uint64_t(time.ticks()), name);
}

void ExportControl::create(const Lumetra::ExportFilter::CameraDataHandle& stream, int instance) try {
    const CameraKey key = reviewCameraKey(*stream);
    const bool timestampsOnly = !m_request->filter->needsImageData();
    const auto opened =
        runWithProgress(openingText, [=, request = m_request, mainThread = QThread::currentThread()] {
            const auto result = boost::make_shared<Export>(request, key, stream, instance, timestampsOnly);
            result->moveToThread(mainThread);
            return result;
        });
    if (!opened) {
        stop();
        return;
    }
    const boost::shared_ptr<Export> created = *opened;
    Displays::instance().showFrames(key, *created);
    QObject::connect(created.get(), &Export::sigFinished, &m_manager,
                     [this](CameraKey camera, Export::Outcome outcome) { onFinished(camera, outcome); });
    m_exports[key] = created;
} catch (...) {
    if (m_isCanceled)
        return;
    m_isIncomplete = true;
    showMessage(Common::Log::Error,
                Common::text("Export failed to start for camera \"", stream->name.toStdString(), '"'));
    // Show the reason last, because the status line keeps the last message.
    showMessage(Common::Log::Error, Common::currentExceptionText());
}

void ExportControl::onFinished(CameraKey camera, Export::Outcome outcome) {
    m_hasFailed = m_hasFailed || outcome == Export::Outcome::Failed;
    m_isIncomplete = m_isIncomplete || outcome == Export::Outcome::Incomplete;
    m_exports.erase(camera);
    // A slot connected to this signal may process events, and another export may end in the meantime. So
    // check first whether this was the last one.
    const bool isLast = m_exports.empty();
    emit m_manager.sigStopOperation(Operation::Export, camera);
    if (isLast)
        startCompletingFiles();
}

/// Completes the files that several cameras share, in the background. A memory stick can take a long time to
/// store everything, and a power failure before that would destroy the pictures.
void ExportControl::startCompletingFiles() {
    m_closing = Common::runInBackground([filter = m_request->filter,
                                         isWaitedFor = m_request->oneFramePerFile && !m_isCanceled,
                                         folder = m_request->folder.toStdString()]() -> std::string {
        try {
            if (!filter->clearInstances())
                return "Its files can't be completed.";
            // Formats with larger files do this themselves.
            const std::string error = isWaitedFor ? Common::File::syncDrive(folder) : "";
            return error.empty() ? "" : "Its files may not be on the drive: " + error + '.';
        } catch (...) {
            return Common::currentExceptionText();
        }
    });
    m_closePollTimer.start(10);
}

void ExportControl::onClosed() {
    if (m_closing.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        return;
    m_closePollTimer.stop();
    const std::string failure = m_closing.get();
    if (!failure.empty()) {
        m_hasFailed = true;
        showMessage(Common::Log::Error, "Export failed. " + failure);
    }
    try {
        if (!m_hasFailed)
            startNext();
    } catch (...) {
        m_hasFailed = true;
        showMessage(Common::Log::Error, Common::currentExceptionText());
    }
    if (m_exports.empty())
        finish();
}

/// Closes outputs to which nothing was written.
void ExportControl::closeUnusedOutputs() {
    try {
        const std::optional<bool> isCleared = runWithTimeout(
            [filter = m_request->filter] { return filter->clearInstances(); }, fileCloseTimeout);
        // If the user has canceled the opening of the files, a timeout isn't reported.
        if (isCleared ? *isCleared : m_isCanceled)
            return;
        if (!isCleared)
            showMessage(Common::Log::Error,
                        "Closing the export's files takes too long: the drive doesn't answer.");
    } catch (...) {
        showMessage(Common::Log::Error, Common::currentExceptionText());
    }
    m_hasFailed = true;
}

} // namespace Ostrel
