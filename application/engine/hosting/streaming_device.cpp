/*
 * Runs one camera through the functions that its driver module exports. The constructor loads the
 * driver, opens the device as `m_context` and exchanges settings with it. `prepareRecord` then
 * arms the driver, `recordFrame` fetches one frame per call, and `endRecord` stops and disarms.
 * `m_mutex` protects the settings, the name and the error text, while `m_streamMutex` coordinates
 * fetching with stopping. If the driver ignores a stop request for too long, `m_isHung` is set,
 * and from then on `call` and `notify` return empty results without entering the driver.
 */
#include "application/engine/hosting/streaming_device.h"

#include "application/engine/application.h"
#include "application/engine/hosting/module_call.h"
#include "application/engine/hosting/module_library.h"
#include "common/system/raise.h"
#include "common/system/stopwatch.h"
#include "common/system/text.h"
#include "interfaces/device_data_type.h"

#include <algorithm>
#include <chrono>

namespace {

constexpr int maximumErrorLength = 255;

// The factor 1000.0 keeps the division in floating point: 1500 ticks at 1,000,000 ticks per second
// give 1.5 ms.
double millisecondsNow() {
    return Common::Stopwatch::queryCounter() * 1000.0 / Common::Stopwatch::queryFrequency();
}

// Both arrays must have the same size, which the template enforces. An empty name from the driver
// leaves the present one in place.
template <std::size_t size>
void takeModuleName(char16_t (&name)[size], const char16_t (&fromDriver)[size]) {
    if (fromDriver[0] == 0)
        return;
    std::copy_n(fromDriver, size, name);
    // The driver may have filled the array without a terminator, so the last character is given up
    // for one.
    name[size - 1] = 0;
}

} // namespace

// The device

StreamingDevice::StreamingDevice(const QString& cameraName, const QString& moduleName, bool* created,
                                 int deviceIndex, const QString& deviceIdentifier, const void* configuration,
                                 bool newDevice, const StreamingDeviceInfo* savedInfo,
                                 Ostrel::CameraKey cameraKey)
    : m_deviceIndex(deviceIndex),
      m_moduleName(moduleName),
      m_deviceIdentifier(deviceIdentifier),
      m_cameraKey(cameraKey),
      m_cameraName(cameraName) {
    // Set this first, so that the caller has a defined value even if the constructor throws.
    if (created)
        *created = false;
    const std::string module = "Module \"" + moduleName.toStdString() + '"';
    const QString path = Ostrel::Application::modulePath(Ostrel::Application::DeviceDriver, moduleName, true);
    if (path.isEmpty())
        Common::raise(module + " cannot be located. ");

    if (savedInfo && !newDevice)
        m_info = *savedInfo;
    // `savedInfo` replaces the whole block including its size, so set the size afterwards.
    m_info.size = StreamingDeviceInfo::blockSize;
    Common::toWide(deviceIdentifier.toUtf8().constData(), m_identifierText, std::size(m_identifierText));

    const std::string failed = module + " failed to initialize.";
    const QString error = m_driver.load(path);
    if (!error.isEmpty())
        Common::raise(failed + error.toStdString());
    try {
        open(newDevice, created);
        if (m_context)
            readConfiguration();
        if (m_context && configuration && m_driver.sdSetConfig)
            m_driver.sdSetConfig(m_context.get(), configuration);
    } catch (...) {
        const std::string reason = Common::currentExceptionText();
        // Close the device now, while everything that the driver may request from this object still exists.
        m_context.reset();
        Common::raise(failed + reason);
    }
    if (!m_context && newDevice)
        throw DeviceNotCreated(failed, __FILE__, __LINE__);
    if (!m_context)
        Common::raise(failed);
    // Set this last. If the driver reports a change while it is being opened, `applyDeviceChange`
    // then only updates the data type and leaves the camera services alone.
    m_isOpened = true;
}

template <typename Call>
auto StreamingDevice::call(const Call& call) const {
    // For a hung driver, the result is the same as after an exception: a value-initialized one,
    // such as 0, false or null.
    return m_isHung ? decltype(call())() : Ostrel::callModule(m_moduleName, call);
}

StreamingDevice::~StreamingDevice() {
    // From here on, changes that the driver reports no longer reach the camera services.
    m_isOpened = false;
    endRecord();
    // Close the device before the record buffers are destroyed.
    m_context.reset();
}

void StreamingDevice::open(bool newDevice, bool* created) {
    const auto block = std::make_unique<StreamingDeviceInfo>();
    block->size = StreamingDeviceInfo::blockSize;
    std::array<std::uint8_t, StreamingDeviceInfo::configSize> configuration;
    // The driver gets a copy, because it may call `hostCallback` during `sdOpen` and thereby
    // overwrite `m_info.hostConfigCopy`.
    std::copy_n(m_info.hostConfigCopy, configuration.size(), configuration.begin());

    int isNew = 0;
    // The deleter closes the device through `call`, so a hung driver isn't entered again and an
    // exception from `sdClose` is reported instead of leaving the destructor.
    m_context = {m_driver.sdOpen(makeHostHandle(this), newDevice, block.get(),
                                 newDevice ? nullptr : configuration.data(), nullptr, &hostCallback, &isNew,
                                 m_identifierText, m_texts[0], m_texts[1], m_texts[2]),
                 [this](void* context) { call([&] { m_driver.sdClose(context); }); }};
    if (created)
        *created = isNew != 0;
    if (!m_context)
        return;

    {
        // Lock only now that `sdOpen` has returned, because `hostCallback` locks the same mutex
        // when the driver calls it.
        const std::lock_guard lock(m_mutex);
        copyFormat(*block, m_info);
        // Only a new device takes the driver's suggested modules. For a known one, the names in
        // `m_info` stay as they are.
        if (newDevice) {
            takeModuleName(m_info.viewerModule, block->viewerModule);
            takeModuleName(m_info.entry1Module, block->entry1Module);
            takeModuleName(m_info.entry2Module, block->entry2Module);
            takeModuleName(m_info.compressionModule, block->compressionModule);
        }
        m_dataType = dataTypeFromInfo(m_info);
    }
    readConfiguration();
}

// Must be called without `m_mutex`, because `takeConfiguration` locks it. If the driver gives no
// configuration, the previous copy stays.
void StreamingDevice::readConfiguration() {
    const Common::BufferHandle configuration = config();
    if (configuration)
        takeConfiguration(configuration->getData());
}

// `configuration` must point to at least as many bytes as `hostConfigCopy` has, because the whole
// array is copied.
void StreamingDevice::takeConfiguration(const void* configuration) {
    const std::lock_guard lock(m_mutex);
    std::memcpy(m_info.hostConfigCopy, configuration, sizeof m_info.hostConfigCopy);
    m_info.hostConfigValid = 1;
}

Common::BufferHandle StreamingDevice::config() const {
    const Common::BufferHandle configuration = Common::Buffer::create(StreamingDeviceInfo::configSize);
    // Bytes that the driver doesn't write are then 0 rather than random.
    configuration->zeroFrom(0);
    const bool isGiven = m_driver.sdGetConfig && call([&] {
                             return m_driver.sdGetConfig(m_context.get(), configuration->getData());
                         });
    return isGiven ? configuration : nullptr;
}

Common::DataTypeHandle StreamingDevice::dataType() const {
    const std::lock_guard lock(m_mutex);
    return m_dataType;
}

StreamingDeviceInfo StreamingDevice::info() const {
    const std::lock_guard lock(m_mutex);
    return m_info;
}

QString StreamingDevice::cameraName() const {
    const std::lock_guard lock(m_mutex);
    return m_cameraName;
}

void StreamingDevice::setCameraName(const QString& name) {
    const std::lock_guard lock(m_mutex);
    m_cameraName = name;
}

QStringList StreamingDevice::defaultConversionFilters() const {
    const std::lock_guard lock(m_mutex);
    const std::string_view names = blockText(m_info.conversionFilters);
    // Without the check for an empty text, `split` would return a list with one empty name. "a,b"
    // gives "a" and "b".
    if (m_info.extensionTag != StreamingDeviceInfo::validExtension || names.empty())
        return {};
    return QString::fromUtf8(names.data(), static_cast<int>(names.size())).split(',');
}

QString StreamingDevice::compressionFilterName() const {
    const std::lock_guard lock(m_mutex);
    return QString::fromStdString(Common::toUtf8(blockText(m_info.compressionModule)));
}

QString StreamingDevice::errorString() const {
    {
        // Release the lock before asking the driver, which may call back into this object.
        const std::lock_guard lock(m_mutex);
        if (!m_errorText.isEmpty())
            return m_errorText;
    }
    return driverError();
}

QString StreamingDevice::driverError() const {
    if (!m_driver.qvGetErrorString || m_isHung)
        return {};
    // This doesn't use `call`, because an exception here should become the returned text and not a
    // separate message to the user.
    try {
        return Ostrel::moduleText(
            [this](char16_t* text) { m_driver.qvGetErrorString(m_context.get(), text); });
    } catch (...) {
        return QString::fromStdString(Common::currentExceptionText());
    }
}

// Only the lowest bit counts: flags of 3 give true, flags of 2 give false.
bool StreamingDevice::hasFlag() const {
    return m_driver.sdGetFlags && (call([this] { return m_driver.sdGetFlags(m_context.get()); }) & 1);
}

// Changes by the user and by the driver

bool StreamingDevice::showDialog() {
    if (!m_driver.sdShowDialog)
        return false;
    const auto block = std::make_unique<StreamingDeviceInfo>();
    block->size = StreamingDeviceInfo::blockSize;
    // The lambda returns true, so false means that the driver threw or is hung.
    const bool isShown = call([&] {
        m_driver.sdShowDialog(m_context.get(), nullptr, block.get());
        return true;
    });
    if (!isShown || block->dataKind == StreamingDeviceInfo::Nothing)
        return false;
    {
        // The driver doesn't fill in the host's own fields, so keep them.
        const std::lock_guard lock(m_mutex);
        block->size = StreamingDeviceInfo::blockSize;
        std::copy_n(m_info.hostConfigCopy, sizeof m_info.hostConfigCopy, block->hostConfigCopy);
        block->hostConfigValid = m_info.hostConfigValid;
        m_info = *block;
    }
    // Needs the lock released, and must follow the assignment above, which put the old
    // configuration back into `m_info`.
    readConfiguration();
    applyDeviceChange(false);
    return true;
}

QWidget* StreamingDevice::embedDialog(bool recreate) {
    if (!m_driver.sdEmbedDialog)
        return nullptr;
    return static_cast<QWidget*>(call([&] { return m_driver.sdEmbedDialog(m_context.get(), recreate); }));
}

void StreamingDevice::applyDeviceChange(bool recreateEmbedded) {
    {
        // Derive the data type even if the camera services aren't told, because `prepareRecord`
        // uses it for the next stream.
        const std::lock_guard lock(m_mutex);
        m_dataType = dataTypeFromInfo(m_info);
    }
    if (!m_isOpened || m_cameraKey == 0)
        return;
    auto& services = Ostrel::CameraServices::instance();
    services.updateDriverSettings(m_cameraKey);
    if (recreateEmbedded)
        services.recreateEmbeddedDialog(m_cameraKey);
    // Stop the acquisition for a moment, so that it starts again with the changed device.
    const std::shared_ptr<void> suspension = services.suspendAcquisition(m_cameraKey);
}

int StreamingDevice::notify(int code, const Arguments& a) {
    // Remember only the first stop request of a fetch. If repeated requests moved the time
    // forward, `checkForHang` would never see the timeout expire. The lock ends before the driver
    // is called, so that `endFetching` can take it.
    if (code == DeviceDriver::Stop) {
        const std::lock_guard lock(m_streamMutex);
        if (m_isFetching && !m_stopRequestTime)
            m_stopRequestTime = std::chrono::steady_clock::now();
    }
    if (!m_driver.sdNotify || m_isHung)
        return 0;
    try {
        return m_driver.sdNotify(m_context.get(), code, a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7]);
    } catch (...) {
        // `Stop` is repeated until the driver returns, so report only the first exception.
        if (!m_isNotifyFailureReported.exchange(true))
            Ostrel::reportModuleException(m_moduleName);
        return 0;
    }
}

// A result of 0 can also mean that the driver lacks the function, has thrown or is hung.
int StreamingDevice::generalControl(int request, const Arguments& a) {
    if (!m_driver.sdGeneralControl)
        return 0;
    return call([&] {
        return m_driver.sdGeneralControl(m_context.get(), request, a[0], a[1], a[2], a[3], a[4], a[5], a[6],
                                         a[7]);
    });
}

// Frames

bool StreamingDevice::prepareRecord(bool liveOnly) {
    // End the previous stream first, so that no fetch is using `m_stream` when it is replaced
    // below.
    endRecord();
    setError({});
    const auto fail = [this](const QString& reason) {
        setError("Unable to start streaming" + reason);
        return false;
    };

    if (m_isHung)
        return fail(" because the camera has stopped answering. Restart Ostrel to use it again.");
    // Build the stream in a local object. If a step fails, `m_stream` remains unchanged and
    // streaming stays off.
    Stream stream;
    stream.dataType = dataType();
    if (!stream.dataType)
        return fail(" because the camera is not connected.");
    try {
        stream.imageSize = stream.dataType->getSize(true);
        if (!isFrameProducer())
            stream.buffers = makeBuffers(stream.imageSize);
        if (!arm(stream, liveOnly))
            return fail(": " + driverError());
    } catch (...) {
        return fail(": " + QString::fromStdString(Common::currentExceptionText()));
    }

    // `beginFetching` reads `m_isStreaming` under this lock, so a fetch sees either no stream or
    // the complete new one. Moving the stream keeps the buffer table that the driver was armed
    // with.
    const std::lock_guard lock(m_streamMutex);
    m_stream = std::move(stream);
    m_frameCounter = 0;
    m_wasLiveOnly = liveOnly;
    m_frameRate.start(millisecondsNow());
    m_hasReportedError = false;
    m_isStreaming = true;
    return true;
}

void StreamingDevice::setError(const QString& text) {
    const std::lock_guard lock(m_mutex);
    m_errorText = text.left(maximumErrorLength);
}

std::unique_ptr<RecordBuffers> StreamingDevice::makeBuffers(std::size_t imageSize) const {
    PingPongInfo pingPong{};
    // Without buffers, the table is null and each index is invalid, so `copiedFrame` returns no
    // frames.
    if (!m_driver.sdGetPingPongInfo || !m_driver.sdGetPingPongInfo(m_context.get(), &pingPong))
        return std::make_unique<RecordBuffers>();
    const std::size_t frameSize = info().frameSize;
    // `copiedFrame` reads `imageSize` bytes from a buffer, so a smaller one would be read past its
    // end. The check also covers buffers that the driver allocates.
    if (frameSize < imageSize)
        Common::raiseUnlogged(Common::text("The driver's frames of ", frameSize,
                                           " bytes are smaller than their images of ", imageSize, " bytes."));
    if (pingPong.driverAllocates)
        return std::make_unique<RecordBuffers>(pingPong.bufferCount);
    return std::make_unique<RecordBuffers>(pingPong.bufferCount, frameSize);
}

// Prefers the extended function. A driver with neither function needs no arming: the result is
// true, but `m_isArmed` stays false, so `endRecord` won't call `sdEndRecord`. Exceptions are left
// to `prepareRecord`.
bool StreamingDevice::arm(const Stream& stream, bool liveOnly) {
    if (m_driver.sdPrepareRecordEx)
        m_isArmed = m_driver.sdPrepareRecordEx(m_context.get(), stream.dataType, liveOnly, 0);
    else if (m_driver.sdPrepareRecord)
        m_isArmed =
            m_driver.sdPrepareRecord(m_context.get(), stream.buffers ? stream.buffers->table() : nullptr,
                                     m_scratch.data(), liveOnly, 0);
    else
        return true;
    return m_isArmed;
}

/// Afterwards, no `recordFrame` call is inside the driver, unless the driver hangs, and none will enter it.
void StreamingDevice::haltStream() {
    std::unique_lock lock(m_streamMutex);
    m_isStreaming = false;
    while (m_isFetching && !m_isHung) {
        // `notify` locks this mutex itself, and the fetching thread needs it in `endFetching`.
        lock.unlock();
        // Repeat this, because the driver may not have started to wait when it was first told to stop.
        notify(DeviceDriver::Stop);
        lock.lock();
        // Wakes as soon as the fetch ends, or after 50 ms to repeat the request.
        m_fetched.wait_for(lock, std::chrono::milliseconds(50), [this] { return !m_isFetching; });
        checkForHang();
    }
}

/// Sets `m_isHung` if the driver was told to stop but hasn't returned within `stopTimeout`. Called with
/// `m_streamMutex` locked, after the driver was told to stop again and had time to return.
void StreamingDevice::checkForHang() {
    if (m_isFetching && m_stopRequestTime &&
        std::chrono::steady_clock::now() - *m_stopRequestTime > stopTimeout)
        m_isHung = true;
}

bool StreamingDevice::isHung() {
    const std::lock_guard lock(m_streamMutex);
    // Check anew, so that a hang is noticed even if no thread is waiting in `haltStream`.
    checkForHang();
    return m_isHung;
}

int StreamingDevice::endRecord() {
    haltStream();
    m_frameRate.stop();
    // The exchange lets only one caller disarm the driver, so repeated calls, such as the one from
    // the destructor, return 1 without reaching it.
    const bool wasArmed = m_isArmed.exchange(false);
    if (!wasArmed || !m_driver.sdEndRecord)
        return 1;
    return call([this] { return m_driver.sdEndRecord(m_context.get()); });
}

Common::FrameHandle StreamingDevice::recordFrame(bool liveOnly) {
    // Pairs `beginFetching` with `endFetching` on every way out, including an exception from the
    // driver. Otherwise `m_isFetching` would stay set and block the next fetch. `device` must be
    // declared before `isStreaming`, whose initializer uses it.
    struct Fetching {
        StreamingDevice& device;
        const bool isStreaming = device.beginFetching();
        ~Fetching() { device.endFetching(); }
    } const fetching{*this};

    // Number the recorded frames from 0.
    if (m_wasLiveOnly && !liveOnly)
        m_frameCounter = 0;
    m_wasLiveOnly = liveOnly;
    // A request without a frame uses up its number too: if request 5 fails, the next frame gets
    // number 6.
    const std::uint64_t frameNumber = m_frameCounter++;
    if (!fetching.isStreaming)
        return {};

    const int mode = liveOnly ? DeviceDriver::LiveOnly : DeviceDriver::Recording;
    bool hasTimestamp = false;
    const Common::FrameHandle frame =
        isFrameProducer() ? ownFrame(mode, hasTimestamp) : copiedFrame(mode, hasTimestamp);
    if (!frame)
        return {};
    // Keep the driver's own time if it gave one.
    if (!hasTimestamp)
        frame->setTimestamp(Common::Timestamp::now());
    frame->setFrameNumber(frameNumber);
    m_frameRate.count(millisecondsNow());
    m_hasReportedError = false;
    return frame;
}

bool StreamingDevice::beginFetching() {
    std::unique_lock lock(m_streamMutex);
    // Lets one fetch at a time into the driver; other callers wait here.
    m_fetched.wait(lock, [this] { return !m_isFetching; });
    m_isFetching = true;
    // A stop request for the previous fetch must not count towards the timeout of this one.
    m_stopRequestTime.reset();
    if (m_isStreaming)
        m_frameRate.beginRequest(millisecondsNow());
    return m_isStreaming;
}

void StreamingDevice::endFetching() {
    const std::lock_guard lock(m_streamMutex);
    m_isFetching = false;
    m_frameRate.endRequest(millisecondsNow());
    // Wakes both `haltStream` and callers waiting in `beginFetching`.
    m_fetched.notify_all();
}

// The driver creates the frame itself and stores it in the handle, which stays empty if there is
// none.
Common::FrameHandle StreamingDevice::ownFrame(int mode, bool& hasTimestamp) {
    Common::FrameHandle frame;
    int isStamped = 0;
    m_driver.sdRecordFrameEx(m_context.get(), &frame, &isStamped, mode);
    hasTimestamp = isStamped != 0;
    return frame;
}

Common::FrameHandle StreamingDevice::copiedFrame(int mode, bool& hasTimestamp) {
    if (!m_driver.sdRecordFrame)
        return {};
    // If the driver doesn't set the index, `at` returns null for -1 and the call yields no frame.
    int bufferIndex = -1;
    std::uint64_t timestamp = 0;
    const int result = m_driver.sdRecordFrame(m_context.get(), m_stream.buffers->table(), &bufferIndex,
                                              m_scratch.data(), &timestamp, mode);
    const void* image = m_stream.buffers->at(bufferIndex);
    // Only the low byte is compared with `stopped`, so higher bits in the result don't matter.
    if (result <= 0 || (result & 0xFF) == DeviceDriver::stopped || !image)
        return {};
    // A time of 0 counts as missing, and `recordFrame` then sets the current time.
    hasTimestamp = timestamp != 0;
    return Common::Frame::create(m_stream.dataType, Common::Buffer::create(image, m_stream.imageSize),
                                 Common::Timestamp(static_cast<std::int64_t>(timestamp)), 0);
}

double StreamingDevice::measuredFrameRate(bool* valid) const {
    // `valid` may be null if the caller doesn't need it.
    if (valid)
        *valid = m_frameRate.isValid();
    return m_frameRate.framesPerSecond(millisecondsNow());
}

bool StreamingDevice::deliversNoFrames() const {
    return m_frameRate.isFrameOverdue(millisecondsNow());
}
