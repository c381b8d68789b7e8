/*
 * Writes the images of a recording through a format's filter, or reads them back through it.
 * `start` creates the folder, and `openOutputs` gives each camera a stream and an instance in the
 * filter. `writeFrame` hands a frame to its camera's stream, which passes images to `writeImage`,
 * where they are written and counted. `stop` closes everything through `closeOutputs`. Reading
 * needs a successful `openForReading` first, and `isReading` guards the calls that follow.
 * Recordings in memory have no filter, so most functions then return false, null or an empty
 * value.
 */
#include "application/engine/recording/file_sink.h"

#include "application/engine/application.h"
#include "application/engine/file_names.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/engine/recording/recorded_stream.h"
#include "application/engine/recording/recording_folder.h"
#include "common/system/file.h"
#include "common/system/raise.h"
#include "common/system/run_in_background.h"

#include <boost/make_shared.hpp>

#include <QDir>

#include <atomic>
#include <optional>

namespace Ostrel {

namespace {

/// One camera of a recording.
struct CameraOutput {
    // Index by which the filter knows the camera, counted from 0 in the order of the camera
    // descriptions.
    int number = 0;
    QString name;
    /// The camera's name as used in file names.
    QString fileName;
    // Counts only images that the filter has accepted. It also numbers the files and tells
    // `removeEmpty` whether anything was written.
    std::uint64_t writtenFrames = 0;
    // Null once the outputs are closed, while the other fields stay available.
    std::unique_ptr<RecordedStream> stream = {};
};

// Never returns null: every failure, including a missing application object, ends in an exception
// that names the format and includes the original reason.
ExportFilterWrapper::Handle openFilter(const QString& format, Operation operation) {
    try {
        if (format.isEmpty())
            Common::raise("Invalid filter.");
        const QString module =
            theApplication ? theApplication->exportFilterManager()->modulePath(format) : QString();
        if (module.isEmpty())
            Common::raise("Filter module not found.");
        return boost::make_shared<ExportFilterWrapper>(format, module, theApplication.get(), operation);
    } catch (...) {
        const std::string name = format.isEmpty() ? "" : " \"" + format.toStdString() + '"';
        Common::raise(
            Common::text("Failed to load recording format", name, ". ", Common::currentExceptionText()));
    }
}

} // namespace

struct FileSink::Impl {
    Impl(const Settings& settings, Operation operation)
        : settings(settings), folder(QDir::cleanPath(settings.destination), settings.format) {
        if (settings.format != memoryFormat)
            filter = openFilter(settings.format, operation);
    }

    RecordedStream::Format streamFormat() const;
    std::optional<std::string> closeOutputs();

    const Settings settings;
    RecordingFolder folder;
    // Null only for `memoryFormat`, because `openFilter` throws if it can't provide a filter.
    ExportFilterWrapper::Handle filter;
    // The value in effect. It can be true although the settings say false, if the format can't put
    // several frames in one file.
    bool oneFramePerFile = false;
    // Atomic, because another thread may call `closeReading` while `openForReading` is still busy.
    std::atomic<bool> isReading = false;
    bool isRecording = false;
    // Entries stay after closing, because `removeEmpty` still needs their frame counts and folder
    // names. The next `openOutputs` clears them.
    std::map<CameraKey, CameraOutput> outputs;
};

FileSink::FileSink(const Settings& settings, Operation operation)
    : m_impl(std::make_unique<Impl>(settings, operation)) {
    // A recording in memory needs neither a destination nor the capabilities of a filter.
    if (!m_impl->filter)
        return;
    if (settings.destination.isEmpty())
        Common::raise(Common::text("A destination folder was not provided for format \"",
                                   settings.format.toStdString(), '"'));
    // If the format can't store several frames in one file, create one file per frame. Otherwise, each frame
    // would overwrite the previous one.
    const int capabilities = m_impl->filter->capabilities();
    m_impl->oneFramePerFile =
        settings.oneFramePerFile || !(capabilities & Lumetra::ExportFilter::MultipleFramesPerFile);
}

FileSink::~FileSink() {
    // Closes only reading. A recording isn't completed here, so `stop` must be called before the
    // sink is destroyed.
    if (m_impl->isReading)
        m_impl->filter->closeReading();
}

QString FileSink::format() const {
    return m_impl->settings.format;
}

const FileSink::Settings& FileSink::settings() const {
    return m_impl->settings;
}

bool FileSink::oneFramePerFile() const {
    return m_impl->oneFramePerFile;
}

bool FileSink::isNativeFormat() const {
    return ExportFilterManager::isNativeFormat(format());
}

bool FileSink::recordsSeveralCameras() const {
    return m_impl->filter && (m_impl->filter->capabilities() & Lumetra::ExportFilter::MultipleCameras);
}

QString FileSink::fileNamePattern() const {
    return m_impl->filter ? m_impl->filter->fileNamePattern() : QString();
}

// Recording

RecordedStream::Format FileSink::Impl::streamFormat() const {
    // Needs a filter. The size limit matters only if frames share a file, so `holdsOneSize` is
    // false with one frame per file, whatever the filter reports.
    return {.name = settings.format,
            .isNative = ExportFilterManager::isNativeFormat(settings.format),
            .takesPictures = filter->needsImageData(),
            .appliesConversion = settings.applyConversion,
            .holdsOneSize =
                !oneFramePerFile && (filter->capabilities() & Lumetra::ExportFilter::OneSizePerFile) != 0};
}

std::shared_future<void> FileSink::tryConversions(const CameraDescriptions& cameras) const {
    // Captures copies and not `this`, so the task doesn't depend on the sink's lifetime. The first
    // conversion that throws ends the loop, and later cameras aren't tried.
    return Common::runInBackground([cameras, format = m_impl->streamFormat()] {
               for (const auto& [key, camera] : cameras)
                   RecordedStream::tryConversion(key, camera, format);
           })
        .share();
}

QString FileSink::start(const CameraDescriptions& cameras, Common::Timestamp startTime,
                        CameraCompressors compressors) {
    if (!m_impl->filter)
        Common::raise(Common::text("Unable to start recording to ", format().toStdString()));
    m_impl->folder.create(startTime);
    try {
        openOutputs(cameras, startTime, std::move(compressors));
    } catch (...) {
        // Some instances may be open already if a later camera failed. The result is ignored, so
        // that the caller gets the original exception and not a failure that merely follows from
        // it.
        m_impl->closeOutputs();
        m_impl->folder.removeEmpty();
        throw;
    }
    // Set only after everything was opened, so `stop` does nothing after a failed start.
    m_impl->isRecording = true;
    return m_impl->folder.path();
}

void FileSink::openOutputs(const CameraDescriptions& cameras, Common::Timestamp startTime,
                           CameraCompressors compressors) {
    std::vector<ExportFilterWrapper::Stream> streams;
    QStringList fileNames;
    for (const auto& [key, camera] : cameras) {
        // The stream's position in this list must equal the camera's `number` below, so both loops
        // go through `cameras` in the same order. Compression is passed on only for cameras that
        // have a compressor. This must be looked up before the next loop, where `compressors[key]`
        // adds empty entries for the others.
        streams.push_back({camera.name, camera.dataType, camera.conversion,
                           compressors.count(key) > 0 ? camera.compression : nullptr});
        fileNames += camera.name;
    }
    fileNames = uniqueFileNames(fileNames);

    ExportFilterWrapper& filter = *m_impl->filter;
    std::map<CameraKey, CameraOutput>& outputs = m_impl->outputs;
    outputs.clear();
    const RecordedStream::Format wanted = m_impl->streamFormat();
    for (const auto& [key, camera] : cameras) {
        // Taken before the entry is added, so the first camera gets 0. It is also the index into
        // `fileNames`, which relies on `uniqueFileNames` keeping the order.
        const int number = int(outputs.size());
        outputs[key] = {number, camera.name, fileNames[number]};
        // The callbacks keep a pointer to this sink, so the stream must not outlive it. They pass
        // the key rather than a reference to the output, and `writeImage` looks it up.
        outputs[key].stream = std::make_unique<RecordedStream>(
            key, camera, startTime, std::move(compressors[key]), wanted,
            RecordedStream::Output{
                [this, key = key](const Common::FrameHandle& image) { return writeImage(key, image); },
                [this, key = key](bool isOmitted) { emit sigCameraOmitted(key, isOmitted); }});
    }

    // With the folder path "/data/run", the name "run" and the extension ".x", the common file is
    // "/data/run/run.x", and a camera with the file name "left" gets "/data/run/run_left.x".
    const QString path = m_impl->folder.path() + '/' + m_impl->folder.name();
    if (!filter.createInstances(path + filter.fileExtension(), streams))
        Common::raise(Common::text("Unable to start recording to ", format().toStdString()));
    for (const auto& [key, output] : outputs)
        if (!filter.addInstance(path + '_' + output.fileName + filter.fileExtension(), oneFramePerFile(),
                                output.number))
            Common::raise(Common::text("Unable to start recording for camera ", output.name.toStdString(),
                                       " to ", format().toStdString()));
}

bool FileSink::writeFrame(const CameraFrame::Handle& frame) {
    // Frames of cameras that aren't part of the recording are refused. Known cameras must still
    // have their stream, so this must not be called after `stop`.
    const auto output = m_impl->outputs.find(frame->cameraKey());
    return output != m_impl->outputs.end() && output->second.stream->write(frame);
}

bool FileSink::writeImage(CameraKey camera, const Common::FrameHandle& image) {
    CameraOutput& output = m_impl->outputs.at(camera);
    // Empty if all frames of the camera are stored in one file.
    QString path;
    if (m_impl->oneFramePerFile) {
        const QString folder = m_impl->folder.path() + '/' + output.fileName;
        // The camera's folder is created with its first image. If that image is rejected, the
        // count stays 0 and `mkpath` runs again, which does no harm to an existing folder.
        if (output.writtenFrames == 0)
            QDir().mkpath(folder);
        // File numbers start at 1: with 41 images written, the next file is "Image_000042". From
        // the millionth image on, the number has seven digits and isn't cut off.
        const QString number = QString::number(output.writtenFrames + 1).rightJustified(6, '0');
        path = folder + "/Image_" + number + m_impl->filter->fileExtension();
    }
    // A rejected image isn't counted, so the next one gets the same number and the files have no
    // gaps.
    if (!m_impl->filter->writeFrame(path, image, output.number))
        return false;
    emit sigRecordStatus(camera, ++output.writtenFrames);
    return true;
}

void FileSink::stop() {
    // Cleared before closing, so a second call does nothing, even if the first one threw.
    if (!std::exchange(m_impl->isRecording, false))
        return;
    // Tests whether there is a failure, not whether its text is empty, because a filter may fail
    // without giving a reason.
    if (const std::optional<std::string> failure = m_impl->closeOutputs())
        Common::raiseUnlogged(Common::text("Unable to stop recording to ", format().toStdString(), *failure));
}

/// Closes all outputs, even if one of them fails. On failure, returns the reason given by the filter, which
/// may be empty, in a form that can be appended to an error message.
std::optional<std::string> FileSink::Impl::closeOutputs() {
    std::optional<std::string> failure;
    // Runs one closing step and records its failure instead of passing it on, so that the
    // remaining steps still run. A step fails by returning false, which gives an empty reason, or
    // by throwing.
    const auto attempt = [&](auto close) {
        std::string reason;
        try {
            if (close())
                return;
        } catch (...) {
            reason = ". " + Common::currentExceptionText();
        }
        // Keeps the first reason that has a text. If one camera returns false and the next throws
        // "Disk error", the result is ". Disk error", and later reasons are dropped.
        if (!failure || failure->empty())
            failure = reason;
    };
    // The cameras are closed one by one before the filter clears all instances. After a failed
    // start, this also includes cameras whose instance was never added.
    for (const auto& [key, output] : outputs)
        attempt([&, number = output.number] { return filter->closeInstance(number); });
    attempt([&] { return filter->clearInstances(); });
    // Only the streams are released. The entries themselves must remain for `removeEmpty`.
    for (auto& [key, output] : outputs)
        output.stream.reset();
    // Sync the drive once for all pictures, because that is faster than syncing each of them.
    if (oneFramePerFile)
        attempt([&] {
            const std::string error = Common::File::syncDrive(folder.path().toStdString());
            // Throws the error so that `attempt` catches it and keeps its text. The `false` is
            // never returned and only gives the expression its type.
            return error.empty() || (Common::raiseUnlogged(error + '.'), false);
        });
    return failure;
}

void FileSink::cancelWriting() {
    // The recording still counts as running, so `stop` must follow to close the files.
    if (m_impl->filter)
        m_impl->filter->cancelWriting();
}

bool FileSink::removeEmpty() {
    // All cameras are tested before anything is removed. Without any outputs, the recording counts
    // as empty.
    for (const auto& [key, output] : m_impl->outputs)
        if (output.writtenFrames > 0)
            return false;
    // The cameras' folders go first, because the recording's folder can't be empty while it
    // contains them. `rmdir` fails without effect if a folder is missing or has files in it.
    for (const auto& [key, output] : m_impl->outputs)
        QDir().rmdir(m_impl->folder.path() + '/' + output.fileName);
    m_impl->folder.removeEmpty();
    return true;
}

QString FileSink::rename(const QString& newName) {
    if (m_impl->filter)
        m_impl->folder.rename(newName, m_impl->filter->fileExtension());
    return m_impl->folder.path();
}

QString FileSink::defaultRecordingName() const {
    return m_impl->folder.defaultName();
}

// The format's own settings

bool FileSink::hasSettings() const {
    // Either is enough, because a form can be generated from the named settings if the filter has
    // no dialog.
    return m_impl->filter &&
           (m_impl->filter->hasSettingsDialog() || !m_impl->filter->settingNames().isEmpty());
}

QWidget* FileSink::settingsWidget() {
    if (!m_impl->filter)
        return nullptr;
    try {
        QWidget* const widget = m_impl->filter->createSettingsWidget();
        // The filter's own widget takes precedence over the generated form.
        return widget ? widget : m_impl->filter->settingsForm(false);
    } catch (...) {
        // A filter that fails here is only reported, so callers must be prepared for null.
        Common::report(Common::Log::Warning,
                       Common::text("Failed to show the settings of ", format().toStdString(), ". ",
                                    Common::currentExceptionText()));
        return nullptr;
    }
}

void FileSink::configure(QWidget* parent) {
    if (m_impl->filter)
        m_impl->filter->configure(parent);
}

void FileSink::saveSettings() {
    if (m_impl->filter)
        m_impl->filter->saveFormSettings();
}

// Reading

bool FileSink::supportsReview() {
    return m_impl->filter && m_impl->filter->supportsReview();
}

boost::shared_ptr<FileSink> FileSink::createReader() const {
    // The new sink opens the filter again for review and has no recording open, so
    // `openForReading` must be called on it. Like any construction, this can throw.
    return m_impl->filter ? boost::make_shared<FileSink>(m_impl->settings, Operation::Review) : nullptr;
}

bool FileSink::openForReading(const QString& path) {
    m_impl->isReading = m_impl->filter != nullptr; // so that `closeReading` can interrupt it
    // Replaces the provisional value with the real outcome. After a failure, the reading functions
    // return at once without calling the filter.
    return m_impl->isReading = m_impl->filter && m_impl->filter->openForReading(path);
}

bool FileSink::closeReading() {
    // The exchange lets only one of several simultaneous callers close the filter. Returns true if
    // nothing was open.
    return !m_impl->isReading.exchange(false) || m_impl->filter->closeReading();
}

bool FileSink::frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* frameNumber,
                                 Common::Timestamp* frameTime) {
    // The filter counts ticks without a sign. Negative times survive the conversion in both
    // directions: -1 becomes the largest 64-bit number and then -1 again.
    std::uint64_t ticks = 0;
    if (!m_impl->isReading ||
        !m_impl->filter->frameNumberAtTime(stream, std::uint64_t(time.ticks()), frameNumber, &ticks))
        return false;
    // `frameTime` may be null if the caller needs only the number. It isn't changed on failure.
    if (frameTime)
        *frameTime = Common::Timestamp(std::int64_t(ticks));
    return true;
}

bool FileSink::frameTime(int stream, std::uint64_t frameNumber, Common::Timestamp* time) {
    std::uint64_t ticks = 0;
    if (!m_impl->isReading || !m_impl->filter->frameTime(stream, frameNumber, &ticks))
        return false;
    // May be null to test only whether the frame has a time.
    if (time)
        *time = Common::Timestamp(std::int64_t(ticks));
    return true;
}

Common::FrameHandle FileSink::readFrame(int stream, std::uint64_t frameNumber) {
    // No reading position is kept here. A frame number of -1 reaches the filter as the largest
    // 64-bit number.
    return m_impl->isReading ? m_impl->filter->readFrame(stream, frameNumber) : nullptr;
}

Lumetra::ExportFilter::CameraDataList FileSink::cameraData() {
    return m_impl->isReading ? m_impl->filter->cameraData() : nullptr;
}

bool FileSink::updateCameraData(const Lumetra::ExportFilter::CameraDataHandle& stream) {
    return m_impl->isReading && m_impl->filter->updateCameraData(stream);
}

// Event markers

bool FileSink::supportsEventMarkers() {
    // The marker functions test for a filter and not `isReading`, because markers can also be used
    // while recording.
    return m_impl->filter && m_impl->filter->supportsEventMarkers();
}

bool FileSink::addEventMarker(std::uint64_t time, const QString& text) {
    return m_impl->filter && m_impl->filter->addEventMarker(time, text);
}

bool FileSink::removeEventMarker(std::uint64_t time) {
    return m_impl->filter && m_impl->filter->removeEventMarker(time);
}

bool FileSink::removeEventMarkerNamed(const QString& text) {
    return m_impl->filter && m_impl->filter->removeEventMarkerNamed(text);
}

bool FileSink::eventMarkers(Lumetra::ExportFilter::EventMarkers& markers) {
    // Without a filter, `markers` stays as it was.
    return m_impl->filter && m_impl->filter->eventMarkers(markers);
}

} // namespace Ostrel
