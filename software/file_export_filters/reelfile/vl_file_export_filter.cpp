/*
 * Translates the host's calls for recording, review, markers and settings into calls to a
 * WholeVLFileWriter or a WholeVLFileReader. To record, setCameraData comes first, then
 * createInstances describes the streams and builds the writer, writeFrame feeds it, and
 * clearInstances finishes it. A review runs from openForReading to closeReading, which also stores
 * the markers. The mutex guards the shared pointers: calls copy or swap a pointer under it and do
 * the slow work after releasing it. Exceptions in steps run by attempt become messages to the
 * host, while writeFrame throws its errors to the caller.
 */
#include "software/file_export_filters/reelfile/vl_file_export_filter.h"

#include "common/system/raise.h"
#include "common/system/system.h"
#include "interfaces/device_data_type.h"
#include "interfaces/native_format.h"
#include "software/file_export_filters/reelfile/vl_settings_dialog.h"

#include <QDataStream>

#include <boost/make_shared.hpp>

#include <limits>

using Severity = Lumetra::GenericFilter::Severity;

namespace {

constexpr double bytesPerMegabyte = 1 << 20;

// In MB for the cache and in KB for the write size. getSetting also returns these defaults as the
// minimums.
constexpr int defaultCacheSize = 10;
constexpr int defaultWriteSize = 1024;
// These names are compared exactly in getSetting and setSetting, so a changed name no longer
// matches settings that the host requests by the old one.
const QString cacheSizeName = QStringLiteral("Recording_Cache_Size_(MB)");
const QString writeSizeName = QStringLiteral("Recording_Write_Size_(KB)");

constexpr qint32 settingsMagic = 12;
constexpr quint16 settingsVersion = 2;

} // namespace

// Starts with the defaults and replaces only what the block really contains. An empty block leaves
// the magic number at 0, so the constructor returns early with both defaults.
VL_FileExportFilter::VL_FileExportFilter(Lumetra::GenericFilter* host, const QByteArray& settings)
    : m_host(host), m_cacheSize(defaultCacheSize), m_writeSize(defaultWriteSize) {
    QDataStream stream(settings);
    qint32 magic = 0, value = 0;
    quint16 version = 0;
    stream >> magic >> version;
    if (magic != settingsMagic)
        return;
    // The first version only contained the size of the cache.
    if (version >= 1 && (stream >> value).status() == QDataStream::Ok)
        m_cacheSize = value;
    // A block of version 1 has 4 + 2 + 4 = 10 bytes and ends before this field, so the write size
    // keeps its default. A failed read also keeps it, because the stream's status stays bad after
    // the first error.
    if (version >= 2 && (stream >> value).status() == QDataStream::Ok)
        m_writeSize = value;
}

// Finishes a running recording and stores changed markers. Errors are still reported here, so a
// host that isn't null must outlive this object.
VL_FileExportFilter::~VL_FileExportFilter() {
    clearInstances();
}

// Returns a copy of the pointer, so the caller can go on using the writer without the lock, even
// if clearInstances takes it out of the member meanwhile.
std::shared_ptr<WholeVLFileWriter> VL_FileExportFilter::writer() const {
    std::lock_guard lock(m_mutex);
    return m_writer;
}

std::shared_ptr<WholeVLFileReader> VL_FileExportFilter::reader() const {
    std::lock_guard lock(m_mutex);
    return m_reader;
}

void VL_FileExportFilter::report(Severity severity, const std::string& text) {
    if (m_host && !text.empty())
        m_host->reportMessage(severity, QString::fromStdString(text), Lumetra::nativeFormatLabel);
}

// Catches everything, so that no exception of a step reaches the host. The text must be fetched
// inside the handler, because the exception is only current there.
bool VL_FileExportFilter::attempt(const std::function<void()>& step) {
    try {
        step();
        return true;
    } catch (...) {
        report(Severity::Error, Common::currentExceptionText());
        return false;
    }
}

// Writing

unsigned VL_FileExportFilter::bytesPerFrame(Common::DataTypeHandle dataType) {
    return dataType ? unsigned(FileLayout::frameBlockSize(dataType->getSize(false))) : 0;
}

// Must be called before createInstances, which reads the list once while it describes the streams.
// A later call only affects the next recording.
bool VL_FileExportFilter::setCameraData(
    boost::shared_ptr<std::vector<Common::CompressionInfoHandle>> compressions) {
    std::lock_guard lock(m_mutex);
    m_compressions = compressions;
    return true;
}

// Builds one stream for each data type, in the same order. The other lists may be shorter: a
// missing name becomes empty, and missing conversions or compressions are passed on as null.
// Throws if a camera can't be recorded, so it has to run inside attempt.
std::vector<RecordingStructure::Stream>
VL_FileExportFilter::describeStreams(const std::vector<Common::DataTypeHandle>& dataTypes,
                                     const std::vector<Common::Conversion::Sequence>& conversions,
                                     const std::vector<QString>& cameraNames) {
    boost::shared_ptr<std::vector<Common::CompressionInfoHandle>> compressions;
    {
        std::lock_guard lock(m_mutex);
        compressions = m_compressions;
    }
    std::vector<RecordingStructure::Stream> streams(dataTypes.size());
    for (std::size_t i = 0; i < streams.size(); ++i) {
        auto& [name, info] = streams[i];
        name = i < cameraNames.size() ? cameraNames[i] : QString();
        // A frame of unknown size would be stored without content.
        if (!dataTypes[i])
            Common::raiseUnlogged(
                Common::text("The data type of camera \"", name.toStdString(), "\" is not known."));
        // The return value doesn't matter, because the block always contains the number of the format.
        std::size_t omittedSteps = 0;
        fillDeviceInfo(dataTypes[i], &info, i < conversions.size() ? &conversions[i] : nullptr,
                       compressions && i < compressions->size() ? (*compressions)[i] : nullptr, nullptr,
                       nullptr, true, &omittedSteps);
        // Only a warning: the recording still starts, with the steps that did fit.
        if (omittedSteps != 0)
            report(Severity::Warning,
                   Common::text("The last ", omittedSteps, " conversion steps of camera \"",
                                name.toStdString(), "\" don't fit into the recording."));
        // Frames compressed by a filter or by the camera are much smaller than their data type says.
        bool isCompressed = info.compressionPresent != 0;
        // Looks only at the beginning of the name, so any ending is accepted. One matching step is
        // enough, and a compression already found in the block stays set.
        if (i < conversions.size())
            for (const Common::Conversion::Step& step : conversions[i])
                isCompressed |= std::string_view(step.name.c_str()).starts_with("h264cvt");
        // A frame of exactly the cache's total size still passes. The message divides whole
        // numbers, so 2,999,999 bytes are shown as 2 MB.
        if (!isCompressed && WriteCache::totalSize < info.frameSize)
            Common::raiseUnlogged(
                Common::text("The operation cannot start because one frame of camera \"", name.toStdString(),
                             "\" has ", info.frameSize / 1'000'000, " MB. This format takes up to ",
                             WriteCache::totalSize / 1'000'000,
                             " MB. Please make the camera's picture smaller, or choose another format."));
        // Comes last, so that the messages above show the name as the camera has it. The name is a
        // reference into the stream, so this changes what the writer receives.
        name.replace('(', ' ').replace(')', ' ');
    }
    return streams;
}

bool VL_FileExportFilter::createInstances(const QString& path,
                                          const std::vector<Common::DataTypeHandle>& dataTypes,
                                          const std::vector<Common::Conversion::Sequence>& conversions,
                                          const std::vector<QString>& cameraNames,
                                          const std::vector<FrameSpan>&) {
    // Finishes the previous recording or review first, even if the call then fails because there
    // are no cameras.
    clearInstances();
    if (dataTypes.empty())
        return false;
    return attempt([&] {
        // The setting may be zero or negative, because setSetting stores whatever number it gets.
        // The size is widened before it is multiplied, because 2,097,152 KB are 2^31 bytes, too
        // many for an int. The default of 1024 KB gives 1,048,576 bytes.
        const int writeSize = m_writeSize > 0 ? int(m_writeSize) : defaultWriteSize;
        const auto writer = std::make_shared<WholeVLFileWriter>(
            path, describeStreams(dataTypes, conversions, cameraNames), std::uint64_t(writeSize) * 1024);
        // Locked only after the writer has been built. describeStreams locks the same mutex, which
        // isn't recursive, so an earlier lock would block forever.
        std::lock_guard lock(m_mutex);
        m_writer = writer;
    });
}

// Opens nothing, but checks that the writer has this stream. A negative number becomes a huge
// unsigned one and is rejected too.
bool VL_FileExportFilter::openInstance(QString, bool, Common::DataTypeHandle, int instance) {
    const auto writer = this->writer();
    return writer && unsigned(instance) < writer->streamCount();
}

// Returns false without an error text if there is no writer, no such stream or no picture data. If
// the writer itself fails and gives a reason, this throws instead of reporting to the host.
bool VL_FileExportFilter::writeFrame(QString, Common::FrameHandle frame, unsigned instance) {
    const auto writer = this->writer();
    if (!writer || instance >= writer->streamCount() || !frame || !frame->getBuffer())
        return false;
    const Common::BufferHandle buffer = frame->getBuffer();
    if (writer->writeFrame(instance, std::uint64_t(frame->getTimestamp().ticks()), buffer->getData(),
                           buffer->getSize()))
        return true;
    // Not logged here: the code that ends the recording reports this, together with anything else that was
    // lost.
    if (const std::string error = writer->takeError(); !error.empty())
        Common::raiseUnlogged(error);
    return false;
}

bool VL_FileExportFilter::clearInstances() {
    closeReading();
    std::shared_ptr<WholeVLFileWriter> writer;
    {
        std::lock_guard lock(m_mutex);
        // From here on, new calls find no writer, while a call that already holds a copy keeps it
        // alive. Finishing happens after the lock is released, so other calls needn't wait for it.
        // A second call finds null and returns true.
        writer.swap(m_writer);
    }
    if (!writer || writer->finish())
        return true;
    report(Severity::Error, writer->takeError());
    return false;
}

// Reading

bool VL_FileExportFilter::openForReading(QString path) {
    closeReading();
    const auto reader = std::make_shared<WholeVLFileReader>(path);
    {
        std::lock_guard lock(m_mutex);
        // Lets closeReading on another thread find and cancel this reader. The mutex must be free
        // while the reader opens, or closeReading would have to wait for the end of the search it
        // wants to stop.
        m_openingReader = reader;
    }
    bool isOpen = false;
    try {
        isOpen = reader->open();
    } catch (...) {
        // Canceling can end the search with an exception. That was requested, so it isn't reported
        // as an error.
        if (!reader->isCanceled())
            report(Severity::Error, Common::currentExceptionText());
    }
    if (isOpen)
        report(Severity::Warning, reader->warning());
    // The check for canceling and the storing of the reader share one lock with closeReading. So
    // closeReading either cancels before the check, or comes later and finds the reader in
    // m_reader. Without this, a closed recording could stay open.
    std::lock_guard lock(m_mutex);
    m_openingReader.reset();
    // The recording may have been closed at the last moment.
    isOpen = isOpen && !reader->isCanceled();
    if (isOpen)
        m_reader = reader;
    return isOpen;
}

// Returns true even if the markers can't be stored, as attempt has then reported the error. With
// nothing open, it does nothing, so it may be called repeatedly.
bool VL_FileExportFilter::closeReading() {
    std::shared_ptr<WholeVLFileReader> reader;
    {
        std::lock_guard lock(m_mutex);
        reader.swap(m_reader);
        // Only requests the end of the search and doesn't wait for it. openForReading itself
        // releases this reader.
        if (m_openingReader)
            m_openingReader->cancelOpening();
    }
    if (reader)
        attempt([&] { reader->storeMarkers(); });
    return true;
}

// Both result pointers may be null, and they stay untouched if no frame is found. The time
// returned is the found frame's own timestamp, not the requested one.
bool VL_FileExportFilter::frameNumberAtTime(int stream, std::uint64_t time, std::uint64_t* frameNumber,
                                            std::uint64_t* frameTime) {
    const auto reader = this->reader();
    const auto frame = reader ? reader->findFrameByTime(std::uint32_t(stream), time) : std::nullopt;
    if (!frame)
        return false;
    if (frameNumber)
        *frameNumber = frame->number;
    if (frameTime)
        *frameTime = frame->entry.timestamp;
    return true;
}

bool VL_FileExportFilter::frameTime(int stream, std::uint64_t frameNumber, std::uint64_t* time) {
    const auto reader = this->reader();
    const auto frame = reader ? reader->findFrameByNumber(std::uint32_t(stream), frameNumber) : std::nullopt;
    if (!frame)
        return false;
    if (time)
        *time = frame->entry.timestamp;
    return true;
}

// Returns a null handle if nothing is open or if reading throws. In the second case, the host also
// gets a message.
Common::FrameHandle VL_FileExportFilter::readFrame(int stream, std::uint64_t frameNumber) {
    const auto reader = this->reader();
    Common::FrameHandle frame;
    if (reader)
        attempt([&] { frame = reader->readFrame(std::uint32_t(stream), frameNumber); });
    return frame;
}

VL_FileExportFilter::CameraDataList VL_FileExportFilter::cameraData() {
    const auto reader = this->reader();
    return reader ? reader->cameraData() : nullptr;
}

bool VL_FileExportFilter::updateCameraData(CameraDataHandle camera) {
    const auto reader = this->reader();
    bool isStored = false;
    // The reader's answer is kept separately, because attempt only tells whether the step threw.
    // If it throws, the result stays false.
    if (reader && camera)
        attempt([&] { isStored = reader->updateCameraData(*camera); });
    return isStored;
}

// Event markers

/// Changes the markers of the recording under review. Stores each change immediately, because a crash must
/// not destroy an afternoon's work. If the drive rejects a change, reports this, and tries again with the
/// next change and when the recording is closed.
bool VL_FileExportFilter::changeMarkers(const std::function<bool(::EventMarkers&)>& change) {
    const auto reader = this->reader();
    // If the change itself returns false, nothing is stored. After a successful change the result
    // is true even if storing fails, because the reader's markers already contain it.
    if (!reader || !reader->changeableMarkers() || !change(*reader->changeableMarkers()))
        return false;
    attempt([&] { reader->storeMarkers(); });
    return true;
}

// An open review takes precedence over a running recording. During recording, the marker goes into
// the writer's list and isn't stored from here. If the review closes after the first check,
// changeMarkers looks for the reader again and returns false.
bool VL_FileExportFilter::addEventMarker(const std::uint64_t& time, QString text) {
    if (reader())
        return changeMarkers([&](::EventMarkers& markers) { return markers.add(time, text); });
    const auto writer = this->writer();
    return writer && writer->eventMarkers().add(time, text);
}

// Works only during a review. While recording there is no reader, so changeMarkers returns false.
bool VL_FileExportFilter::removeEventMarker(const std::uint64_t& time) {
    return changeMarkers([time](::EventMarkers& markers) { return markers.remove(time); });
}

bool VL_FileExportFilter::removeEventMarkerNamed(QString text) {
    return changeMarkers([&text](::EventMarkers& markers) {
        // Returns no count here, so the call succeeds and stores the markers even if none has this
        // text.
        markers.removeNamed(text);
        return true;
    });
}

// Fills the list only during a review. Otherwise it returns false and leaves the caller's list as
// it was.
bool VL_FileExportFilter::eventMarkers(EventMarkers& markers) {
    const auto reader = this->reader();
    if (!reader)
        return false;
    markers = reader->eventMarkers();
    return true;
}

// Settings

void VL_FileExportFilter::saveSettings(QByteArray* block) {
    QDataStream stream(block, QIODevice::WriteOnly);
    // The order and widths must match what the constructor reads: 4 + 2 + 4 + 4 = 14 bytes. A new
    // field belongs at the end, with a higher version, so that older blocks can still be read.
    stream << settingsMagic << settingsVersion << qint32(m_cacheSize) << qint32(m_writeSize);
}

bool VL_FileExportFilter::showSettingsDialog(QWidget* parent) {
    VLSettingsDialog dialog(parent, m_cacheSize, m_writeSize);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    // Reached only if the dialog was accepted. A new write size applies from the next
    // createInstances, because a running writer received its size when it was built.
    m_cacheSize = dialog.cacheSize();
    m_writeSize = dialog.writeSize();
    return true;
}

QList<QString> VL_FileExportFilter::settingNames() {
    return {cacheSizeName, writeSizeName};
}

bool VL_FileExportFilter::getSetting(QString name, QVariant* value, QList<QString>*, QVariant* minimum,
                                     QVariant* maximum, QVariant* defaultValue) {
    const bool isCacheSize = name == cacheSizeName;
    if (!isCacheSize && name != writeSizeName)
        return false;
    // The caller may pass null for any result it doesn't need. The maximum for the cache is 90% of
    // the physical memory in MB, so 16,384 MB of memory give 14,745.6.
    const auto set = [](QVariant* result, const QVariant& content) {
        if (result)
            *result = content;
    };
    if (isCacheSize) {
        set(value, int(m_cacheSize));
        set(minimum, defaultCacheSize);
        set(maximum, 0.9 * double(Common::System::totalPhysicalMemory()) / bytesPerMegabyte);
        set(defaultValue, defaultCacheSize);
    } else {
        set(value, int(m_writeSize));
        set(minimum, defaultWriteSize);
        set(maximum, std::numeric_limits<int>::max());
        set(defaultValue, defaultWriteSize);
    }
    return true;
}

// A value that isn't a number becomes 0, for which createInstances uses the default write size. An
// unknown name changes nothing, but the result is still true.
bool VL_FileExportFilter::setSetting(QString name, QVariant value) {
    if (name == cacheSizeName)
        m_cacheSize = value.toInt();
    else if (name == writeSizeName)
        m_writeSize = value.toInt();
    return true;
}

// Has C linkage, so the exported symbol keeps exactly this name and can be looked up by it. The
// settings are a block written by saveSettings, or empty for the defaults.
extern "C" Q_DECL_EXPORT Lumetra::ExportFilterHandle qvOpenExportFilter(Lumetra::GenericFilter* host,
                                                                        QByteArray settings) {
    return boost::make_shared<VL_FileExportFilter>(host, settings);
}
