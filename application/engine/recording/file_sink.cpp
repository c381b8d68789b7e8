#include "application/engine/recording/file_sink.h"

#include "application/engine/announce.h"
#include "application/engine/application.h"
#include "application/engine/cameras/frame_layout.h"
#include "application/engine/file_names.h"
#include "application/engine/hosting/camera_conversion.h"
#include "application/engine/hosting/compression_filter.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/engine/recording/recording_folder.h"
#include "common/system/file.h"
#include "interfaces/compressed_frame.h"

#include <boost/make_shared.hpp>

#include <QDir>

#include <atomic>
#include <deque>
#include <optional>

namespace Ostrel {

namespace {

using ConversionSequence = Bastra::DataConversionWrapper::Sequence;

/// One camera of a recording.
struct Stream {
    int number = 0;
    QString name;
    /// As files are called after it.
    QString fileName;
    /// Sees every frame, for H.264 pictures need those before them.
    std::unique_ptr<ConversionSequence> decoding = {};
    std::unique_ptr<ConversionSequence> conversion = {};
    /// While recording, if its frames are compressed.
    std::unique_ptr<CompressionFilter> compressor = {};
    /// That of the compressor, else of the first frame.
    Common::DataTypeHandle dataType = {};
    std::uint64_t writtenFrames = 0;
    bool isLeftOut = false;

    /// A camera may send its pictures in another order than they are to be shown in: each then comes out of
    /// the decoder with a later frame.
    std::deque<CameraFrame::Handle> waiting = {};

    /// For files that tell only once what their pixels are. In the native format frames may have fewer
    /// rows, unless they are compressed: the compressor reads them all.
    bool fits(const Common::DataTypeHandle& type, bool isNative);
};

bool Stream::fits(const Common::DataTypeHandle& type, bool isNative) {
    if (!dataType)
        dataType = type;
    return !type || (isNative && !compressor ? haveSameRows(type, dataType) : haveSameLayout(type, dataType));
}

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

std::unique_ptr<ConversionSequence> makeConversion(CameraKey camera,
                                                   const Common::Conversion::Sequence& steps,
                                                   Common::Timestamp recordingStart) {
    if (steps.empty())
        return nullptr;
    auto conversion = std::make_unique<CameraConversion>(camera, steps, true);
    conversion->setRecordingStart(recordingStart);
    return conversion;
}

/// Raises what the conversion can't do with frames of this type: the first real one that fails ends the
/// recording, in all formats. It isn't to be used afterwards, for filters may remember what they have seen.
void tryConversion(ConversionSequence& conversion, const Common::DataTypeHandle& type,
                   Common::Timestamp time) {
    const Common::BufferHandle buffer = Common::Buffer::create(type->getSize(true));
    std::uint8_t* const bytes = buffer->getData();
    // Samples of all values, be they bytes or words: some filters look for those within their limits.
    for (std::uint64_t i = 0; i < buffer->getSize(); ++i)
        bytes[i] = std::uint8_t(i % 2 == 0 ? i >> 1 : i >> 9);
    Common::FrameHandle frame = Common::Frame::create(type, buffer, time, 0);
    conversion.process(frame);
}

} // namespace

struct FileSink::Impl {
    Impl(const Settings& settings, Operation operation)
        : settings(settings), folder(QDir::cleanPath(settings.destination), settings.format) {
        if (settings.format != memoryFormat)
            filter = openFilter(settings.format, operation);
    }

    void openOutputs(const CameraDescriptions& cameras, Common::Timestamp startTime,
                     CameraCompressors compressors);
    std::optional<std::string> closeOutputs();

    const Settings settings;
    RecordingFolder folder;
    ExportFilterWrapper::Handle filter;
    bool oneFramePerFile = false;
    /// The frames as the camera's conversion makes them, else only decoded. The native format stores
    /// them plain, with the conversion beside them.
    bool appliesConversion = false;
    /// A file holds all frames of a camera, and they must be alike.
    bool holdsOneSize = false;
    std::atomic<bool> isReading = false;
    bool isRecording = false;
    std::map<CameraKey, Stream> streams;
};

FileSink::FileSink(const Settings& settings, Operation operation)
    : m_impl(std::make_unique<Impl>(settings, operation)) {
    if (!m_impl->filter)
        return;
    if (settings.destination.isEmpty())
        Common::raise(Common::text("A destination folder was not provided for format \"",
                                   settings.format.toStdString(), '"'));
    // Else each frame would take the place of the one before it.
    const int capabilities = m_impl->filter->capabilities();
    m_impl->oneFramePerFile =
        settings.oneFramePerFile || !(capabilities & Lumetra::ExportFilter::MultipleFramesPerFile);
    m_impl->holdsOneSize = !m_impl->oneFramePerFile && (capabilities & Lumetra::ExportFilter::OneSizePerFile);
    m_impl->appliesConversion = settings.applyConversion && !isNativeFormat();
}

FileSink::~FileSink() {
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

QString FileSink::start(const CameraDescriptions& cameras, Common::Timestamp startTime,
                        CameraCompressors compressors) {
    if (!m_impl->filter)
        Common::raise(Common::text("Unable to start recording to ", format().toStdString()));
    m_impl->folder.create(startTime);
    try {
        m_impl->openOutputs(cameras, startTime, std::move(compressors));
    } catch (...) {
        m_impl->closeOutputs();
        m_impl->folder.removeEmpty();
        throw;
    }
    m_impl->isRecording = true;
    return m_impl->folder.path();
}

void FileSink::Impl::openOutputs(const CameraDescriptions& cameras, Common::Timestamp startTime,
                                 CameraCompressors compressors) {
    std::vector<ExportFilterWrapper::Stream> outputs;
    QStringList fileNames;
    for (const auto& [key, camera] : cameras) {
        outputs.push_back({camera.name, camera.dataType, camera.conversion,
                           compressors.count(key) > 0 ? camera.compression : nullptr});
        fileNames += camera.name;
    }
    fileNames = fileNameComponents(fileNames);

    streams.clear();
    // The native format stores the frames as they came, and a list of times needs none.
    const bool makesPictures =
        !ExportFilterManager::isNativeFormat(settings.format) && filter->needsImageData();
    for (const auto& [key, camera] : cameras) {
        const int number = int(streams.size());
        Stream& stream = streams[key];
        const Common::Conversion::Sequence chosen =
            appliesConversion ? camera.conversion : Common::Conversion::Sequence();
        stream = {number, camera.name, fileNames[number]};
        if (makesPictures) {
            const SplitConversion steps(decodedFirst(chosen, camera.conversion));
            // What a camera compresses itself isn't known before it is decoded.
            if (!steps.others.empty() && steps.decoding.empty() && camera.dataType)
                tryConversion(*makeConversion(key, steps.others, startTime), camera.dataType, startTime);
            stream.decoding = makeConversion(key, steps.decoding, startTime);
            stream.conversion = makeConversion(key, steps.others, startTime);
        }
        if (const auto compressor = compressors.find(key); compressor != compressors.end()) {
            stream.compressor = std::move(compressor->second);
            stream.dataType = camera.dataType;
        }
    }

    const QString path = folder.path() + '/' + folder.name();
    if (!filter->createInstances(path + filter->fileExtension(), outputs))
        Common::raise(Common::text("Unable to start recording to ", settings.format.toStdString()));
    for (const auto& [key, stream] : streams)
        if (!filter->addInstance(path + '_' + stream.fileName + filter->fileExtension(), oneFramePerFile,
                                 stream.number))
            Common::raise(Common::text("Unable to start recording for camera ", stream.name.toStdString(),
                                       " to ", settings.format.toStdString()));
}

bool FileSink::writeFrame(const CameraFrame::Handle& frame) {
    constexpr std::size_t mostWaiting = 16; // H.264 allows no more
    const auto found = m_impl->streams.find(frame->cameraKey());
    if (found == m_impl->streams.end())
        return false;
    Stream& stream = found->second;
    if (!stream.decoding)
        return (frame->source() == CameraFrame::Earlier && !isNativeFormat()) ||
               writeImage(frame->cameraKey(), frame->frame());
    const auto counter = [](const CameraFrame::Handle& of) {
        const auto record = CompressedFrame::read(*of->frame());
        return record ? record->counter : 0;
    };
    // Behind a gap the decoder forgets those that wait.
    if (!stream.waiting.empty() && counter(frame) != counter(stream.waiting.back()) + 1 &&
        !writeWaiting(frame->cameraKey()))
        return false;
    stream.waiting.push_back(frame);
    if (stream.waiting.size() > mostWaiting)
        Common::raiseUnlogged("The pictures of camera \"" + stream.name.toStdString() +
                              "\" can't be decoded.");
    return writeNext(frame);
}

bool FileSink::writeNext(const CameraFrame::Handle& decoded) {
    Stream& stream = m_impl->streams.at(decoded->cameraKey());
    Common::FrameHandle image = decoded->frame();
    stream.decoding->process(image);
    if (CompressedFrame::read(*image))
        return true; // its picture is still to come
    const CameraFrame::Handle owner = stream.waiting.front();
    stream.waiting.pop_front();
    if (owner->source() == CameraFrame::Earlier)
        return true;
    if (owner != decoded) {
        image->setTimestamp(owner->frame()->getTimestamp());
        image->setFrameNumber(owner->frame()->getFrameNumber());
    }
    return writeImage(decoded->cameraKey(), image);
}

/// No further frame brings these pictures: asked for once more, each comes by itself.
bool FileSink::writeWaiting(CameraKey camera) {
    std::deque<CameraFrame::Handle>& waiting = m_impl->streams.at(camera).waiting;
    for (std::size_t left = waiting.size(); left > 0 && !waiting.empty(); --left)
        if (const CameraFrame::Handle next = waiting.front(); !writeNext(next))
            return false;
    waiting.clear();
    return true;
}

bool FileSink::writeImage(CameraKey camera, Common::FrameHandle image) {
    Stream& stream = m_impl->streams.at(camera);
    // Empty: the file that all frames of the camera share.
    QString path;
    if (m_impl->oneFramePerFile) {
        const QString folder = m_impl->folder.path() + '/' + stream.fileName;
        if (stream.writtenFrames == 0)
            QDir().mkpath(folder);
        path = QStringLiteral("%1/Image_%2%3")
                   .arg(folder)
                   .arg(stream.writtenFrames + 1, 6, 10, QChar('0'))
                   .arg(m_impl->filter->fileExtension());
    }
    if (stream.conversion)
        stream.conversion->process(image);
    if (m_impl->holdsOneSize && !stream.fits(image->getDataType(), isNativeFormat())) {
        // The status line cuts such a text in its middle.
        if (!std::exchange(stream.isLeftOut, true)) {
            emit sigLeftOut(camera, true);
            announce(Common::Log::Error,
                     Common::text("Camera \"", stream.name.toStdString(), "\" is not recorded as \"",
                                  format().toStdString(), "\" until its images are \"",
                                  stream.dataType->toString(),
                                  "\" again, or another recording begins. They have changed to \"",
                                  image->getDataType()->toString(), "\"."));
        }
        return true;
    }
    if (std::exchange(stream.isLeftOut, false))
        emit sigLeftOut(camera, false);
    if (stream.compressor)
        image = stream.compressor->compress(image, false, nullptr);
    if (!m_impl->filter->writeFrame(path, image, stream.number))
        return false;
    emit sigRecordStatus(camera, ++stream.writtenFrames);
    return true;
}

void FileSink::stop() {
    if (!std::exchange(m_impl->isRecording, false))
        return;
    try {
        for (const auto& [camera, stream] : m_impl->streams)
            writeWaiting(camera);
    } catch (...) {
        Common::report(Common::Log::Warning,
                       Common::text("The last pictures are missing. ", Common::currentExceptionText()));
    }
    if (const std::optional<std::string> failure = m_impl->closeOutputs())
        Common::raiseUnlogged(Common::text("Unable to stop recording to ", format().toStdString(), *failure));
}

/// All of them, whatever becomes of one. When one can't be completed: the reason that the filter
/// gave, if any, as the end of a message.
std::optional<std::string> FileSink::Impl::closeOutputs() {
    std::optional<std::string> failure;
    const auto attempt = [&](auto close) {
        std::string reason;
        try {
            if (close())
                return;
        } catch (...) {
            reason = ". " + Common::currentExceptionText();
        }
        if (!failure || failure->empty())
            failure = reason;
    };
    for (const auto& [key, stream] : streams)
        attempt([&, number = stream.number] { return filter->closeInstance(number); });
    attempt([&] { return filter->clearInstances(); });
    for (auto& [key, stream] : streams)
        stream.compressor.reset();
    // One wait for all pictures costs less than one for each.
    if (oneFramePerFile)
        attempt([&] {
            const std::string error = Common::File::syncDrive(folder.path().toStdString());
            return error.empty() || (Common::raiseUnlogged(error + '.'), false);
        });
    return failure;
}

void FileSink::cancelWriting() {
    if (m_impl->filter)
        m_impl->filter->cancelWriting();
}

bool FileSink::removeEmpty() {
    for (const auto& [key, stream] : m_impl->streams)
        if (stream.writtenFrames > 0)
            return false;
    for (const auto& [key, stream] : m_impl->streams)
        QDir().rmdir(m_impl->folder.path() + '/' + stream.fileName);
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
    return m_impl->filter &&
           (m_impl->filter->hasSettingsDialog() || !m_impl->filter->settingNames().isEmpty());
}

QWidget* FileSink::settingsWidget() {
    if (!m_impl->filter)
        return nullptr;
    try {
        QWidget* const widget = m_impl->filter->createSettingsWidget();
        return widget ? widget : m_impl->filter->settingsForm(false);
    } catch (...) {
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

boost::shared_ptr<FileSink> FileSink::another() const {
    return m_impl->filter ? boost::make_shared<FileSink>(m_impl->settings, Operation::Review) : nullptr;
}

bool FileSink::openForReading(const QString& path) {
    m_impl->isReading = m_impl->filter != nullptr; // so that `closeReading` ends this
    return m_impl->isReading = m_impl->filter && m_impl->filter->openForReading(path);
}

bool FileSink::closeReading() {
    return !m_impl->isReading.exchange(false) || m_impl->filter->closeReading();
}

bool FileSink::frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* frameNumber,
                                 Common::Timestamp* frameTime) {
    std::uint64_t ticks = 0;
    if (!m_impl->isReading ||
        !m_impl->filter->frameNumberAtTime(stream, std::uint64_t(time.ticks()), frameNumber, &ticks))
        return false;
    if (frameTime)
        *frameTime = Common::Timestamp(std::int64_t(ticks));
    return true;
}

bool FileSink::frameTime(int stream, std::uint64_t frameNumber, Common::Timestamp* time) {
    std::uint64_t ticks = 0;
    if (!m_impl->isReading || !m_impl->filter->frameTime(stream, frameNumber, &ticks))
        return false;
    if (time)
        *time = Common::Timestamp(std::int64_t(ticks));
    return true;
}

Common::FrameHandle FileSink::readFrame(int stream, std::uint64_t frameNumber) {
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
    return m_impl->filter && m_impl->filter->eventMarkers(markers);
}

} // namespace Ostrel
