/*
 * Moves frames from a camera's session to the host as compressed records, and manages the camera's
 * settings. `prepare` must come first, because it waits for the stream and sets the size limit,
 * which is 0 before. Each `recordFrame` then goes through `nextRecord`, which takes frames from
 * the session's queue until `makeRecord` accepts one or the time is up. Accepted records also
 * enter a cache, from which `generalControl` copies them. `m_mutex` guards settings and cache, but
 * isn't held while waiting for frames or while the dialog is open.
 */
#include "supplementary/devicedrivers/rtspcam/network_camera.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/system/text.h"
#include "interfaces/compressed_frame.h"
#include "supplementary/devicedrivers/common/run_processing_events.h"
#include "supplementary/devicedrivers/rtspcam/configuration_dialog.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr int firstStreamPort = 57000;
constexpr std::int32_t defaultFrameTimeout = 1000;

std::span<const std::uint8_t> bytesOf(const QByteArray& array) {
    return {reinterpret_cast<const std::uint8_t*>(array.constData()), std::size_t(array.size())};
}

} // namespace

// Settings

IpCameraConfig NetworkCamera::config() const {
    const std::lock_guard lock(m_mutex);
    return m_config;
}

void NetworkCamera::getConfig(void* block) const {
    // If the settings come from an older program, they contain the password until it is saved in the password
    // store.
    IpCameraConfig stored = config();
    // Writing the parsed URL back leaves out its password. This changes only the local copy, so
    // `m_config` keeps the password.
    if (m_session.isPasswordSaved(stored.cameraUrl()))
        stored.setUrl(stored.cameraUrl());
    std::memcpy(block, &stored, sizeof stored);
}

void NetworkCamera::setConfig(const void* block) {
    IpCameraConfig changed;
    std::memcpy(&changed, block, sizeof changed);
    const std::lock_guard lock(m_mutex);
    // `getConfig` may have removed the password. Keep it if the rest of the URL is unchanged.
    const CameraUrl before = m_config.cameraUrl(), after = changed.cameraUrl();
    // For example, if the password is missing but user and host are as before, the old URL is
    // copied back whole. With a different host, the password stays empty, so it never moves on to
    // another camera.
    if (after.password.isEmpty() && after.withoutPassword() == before.withoutPassword())
        std::copy(std::begin(m_config.url), std::end(m_config.url), changed.url);
    m_config = changed;
}

bool NetworkCamera::setUp(QWidget* parent) {
    if (host().needsConversionEntries()) {
        m_config.width = 1280;
        m_config.height = 720;
    }
    return editConfig(parent);
}

bool NetworkCamera::editConfig(QWidget* parent) {
    // The dialog works on a copy of the settings, so other threads can use the mutex while it is
    // open. Cancelling changes nothing.
    ConfigurationDialog dialog(host(), config(), parent);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    const std::lock_guard lock(m_mutex);
    m_config = dialog.config();
    // Counts accepted dialogs. As `sessionSettings` passes it on, the session's settings differ
    // after each of them, even if the user changed no value.
    ++m_revision;
    return true;
}

int NetworkCamera::showDialog(QWidget* parent, StreamingDeviceInfo& info) {
    if (!editConfig(parent))
        return 0;
    describe(info);
    return 1;
}

void NetworkCamera::describe(StreamingDeviceInfo& info) const {
    const DeclaredFrameSize size(config());
    info.frameSize = std::uint32_t(size.bytes());
    info.dataKind = StreamingDeviceInfo::Video;
    info.colorModel = StreamingDeviceInfo::Rgb;
    info.width = size.width;
    info.height = size.height;
    info.bytesPerPixel = 3;
    info.redBits = info.greenBits = info.blueBits = 8;
    info.redShift = 0;
    info.greenShift = 8;
    info.blueShift = 16;
    Common::toWide("ccdata.dll", info.compressionModule, std::size(info.compressionModule));
    // These hosts get the full path of the conversion filter in the first entry. The fields of the
    // extension below stay untouched for them, including its tag.
    if (host().needsConversionEntries()) {
        const std::string module = host().programFolder() + "/ConversionFilters/h264cvt.dll";
        Common::toWide(module.c_str(), info.entry1Module, std::size(info.entry1Module));
        return;
    }
    info.extensionTag = StreamingDeviceInfo::validExtension;
    info.videoFormat = std::uint32_t(Common::VideoFormat::Bgr24);
    info.packType = std::uint32_t(Common::PackType::None);
    std::strcpy(info.conversionFilters, "h264cvt");
}

CameraSession::Settings NetworkCamera::sessionSettings() const {
    // A negative camera number counts as 0, so the port is never below 57000. Camera 3, for
    // example, gets 57003.
    const int firstPort = firstStreamPort + std::max(0, host().cameraNumber());
    const std::lock_guard lock(m_mutex);
    return {.url = m_config.cameraUrl(),
            .firstPort = firstPort,
            .allKeyFrames = m_config.allKeyFrames != 0,
            .revision = m_revision};
}

// Frames

void NetworkCamera::notify(DeviceDriver::Notification notification) {
    if (notification == DeviceDriver::BeforeLiveAcquisition)
        m_session.begin(sessionSettings());
}

void NetworkCamera::removePasswordFromConfig() {
    const CameraUrl url = config().cameraUrl();
    // The order of the conditions matters. `std::exchange` comes last, so the flag is set only
    // when a saved password is really about to be removed. Until then, later calls try again;
    // afterwards, the host isn't notified a second time.
    if (url.password.isEmpty() || !m_session.isPasswordSaved(url) || std::exchange(m_isPasswordRemoved, true))
        return;
    IpCameraConfig stored;
    getConfig(&stored);
    host().notifyConfigChanged(stored, nullptr);
}

void NetworkCamera::prepare(bool liveOnly) {
    removePasswordFromConfig(); // before waiting, because the camera may be off for a long time
    runProcessingEvents([&] { m_session.waitForStream(sessionSettings(), liveOnly); });
    // The password may have been saved during the wait. The first call then returned without
    // setting its flag, so this one can still do the work.
    removePasswordFromConfig();
    // Ignore losses from the time when the host was waiting for other cameras.
    m_session.frames().takeOverflow();
    m_session.frames().takeLoss();
    const std::lock_guard lock(m_mutex);
    m_cache.clear();
    m_counter = 0;
    // The limit is fixed here for the whole acquisition. Changing the settings later has no effect
    // on it until the next `prepare`.
    m_maxRecordSize = DeclaredFrameSize(m_config).bytes();
    m_nextBuffer = 0;
    m_isWaitingForKeyFrame = m_isOversizeReported = m_isLossReported = false;
}

void NetworkCamera::prepareRecord(const Common::DataTypeHandle& type, bool liveOnly) {
    prepare(liveOnly);
    m_type = type;
}

void NetworkCamera::prepareRecord(void* const*, bool liveOnly) {
    prepare(liveOnly);
}

void NetworkCamera::endRecord() {
    m_session.end();
    const std::lock_guard lock(m_mutex);
    m_cache.clear();
}

Common::FrameHandle NetworkCamera::recordFrame(bool liveOnly) {
    const auto record = nextRecord(liveOnly);
    return record ? Common::Frame::create(m_type, record->bytes, Common::Timestamp(record->time), 0)
                  : nullptr;
}

std::optional<NetworkCamera::FilledBuffer> NetworkCamera::recordFrame(void* const* buffers, bool liveOnly) {
    const auto record = nextRecord(liveOnly);
    if (!record || !buffers || !buffers[m_nextBuffer])
        return {};
    // The host's buffer must have room for the record. `makeRecord` has already refused records
    // that don't fit the declared size, which `describe` also reports to the host.
    std::memcpy(buffers[m_nextBuffer], record->bytes->getData(), record->bytes->getSize());
    const FilledBuffer filled{m_nextBuffer, record->time};
    // The two buffers take turns: 0, 1, 0 and so on. A call without a frame doesn't change the
    // turn.
    m_nextBuffer = 1 - m_nextBuffer;
    return filled;
}

std::optional<NetworkCamera::Record> NetworkCamera::nextRecord(bool liveOnly) {
    std::int32_t timeout;
    {
        const std::lock_guard lock(m_mutex);
        // The default replaces the 0 in the settings themselves, so `getConfig` returns it from
        // now on.
        if (m_config.frameTimeout == 0)
            m_config.frameTimeout = defaultFrameTimeout;
        timeout = m_config.frameTimeout;
    }
    // Report losses again, even if they were already reported for the live pictures.
    if (std::exchange(m_isLiveOnly, liveOnly) && !liveOnly)
        m_isLossReported = false;
    // The deadline is set once, so skipped frames don't prolong the wait. With a timeout of 1000
    // ms and a frame skipped after 300 ms, the next `take` waits 700 ms at most.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout);
    for (;;) {
        // Rounding up prevents a last fraction of a millisecond from becoming a wait of 0. After
        // the deadline, the value is 0 or negative, and `take` returns only a frame that is
        // already there.
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        const auto entry = m_session.frames().take(left, isStopped());
        // For live pictures, the overflow isn't even queried, so it stays noted until a call for a
        // recording or `prepare` takes it.
        if (!liveOnly && m_session.frames().takeOverflow())
            host().reportProblem({"Pictures are lost: they came faster than they could be taken. The "
                                  "recording goes on at the next key frame."});
        // `takeLoss` must come first: it resets the queue's flag each time, even if the message
        // was already logged.
        if (m_session.frames().takeLoss() && !std::exchange(m_isLossReported, true))
            host().logMessage(
                Common::Log::Warning, host().cameraName() + ':',
                "Possible frame drop occurred. At least one packet was missed from the IP camera");
        if (!entry) {
            setError(Common::text("Error -2 waiting to acquire a frame (no frame received within ", timeout,
                                  "ms)"));
            return {};
        }
        // Null means that the frame was skipped. The loop then tries the next one in the time that
        // is left.
        if (const Common::BufferHandle bytes = makeRecord(*entry))
            return Record{bytes, entry->time};
    }
}

/// Returns null if the frame must be skipped.
Common::BufferHandle NetworkCamera::makeRecord(const FrameQueue::Entry& entry) {
    const Rtp::Frame& frame = entry.frame;
    if (m_isWaitingForKeyFrame && !frame.isKeyFrame)
        return {};
    CompressedFrame record{.codec =
                               entry.isJpeg ? CompressedFrame::Codec::Jpeg : CompressedFrame::Codec::H264,
                           .isKeyFrame = frame.isKeyFrame,
                           .picture = bytesOf(frame.payload),
                           .sequenceParameters = bytesOf(frame.sequenceParameters),
                           .pictureParameters = bytesOf(frame.pictureParameters)};
    // If this frame is too large, the following ones can't be decoded, because they depend on it.
    m_isWaitingForKeyFrame = record.recordSize() >= m_maxRecordSize;
    if (m_isWaitingForKeyFrame) {
        if (!std::exchange(m_isOversizeReported, true))
            host().reportProblem({Common::text(
                "A picture of ", record.recordSize(), " bytes is too large. Set \"",
                "Image Buffer Size\" in the camera's settings to ", record.recordSize(), " at least.")});
        return {};
    }

    const Common::BufferHandle bytes = Common::Buffer::create(record.recordSize());
    const std::lock_guard lock(m_mutex);
    // Only accepted frames get a number, so there are no gaps. Number and cache entry must change
    // under the same lock, because `generalControl` calculates positions from both.
    record.counter = m_counter++;
    record.write(bytes->getData());
    m_cache.push_back(bytes);
    // A negative setting counts as 0, which leaves the cache empty. If the setting was reduced,
    // the loop removes several records at once.
    while (m_cache.size() > std::size_t(std::max(0, int(m_config.cachedFrames))))
        m_cache.pop_front();
    return bytes;
}

/// Returns earlier frames to modules that need them to decode a later one.
int NetworkCamera::generalControl(int request, const Arguments& arguments) {
    enum Request { HasCache = 0, CachedRecord = 1 };
    constexpr DeviceDriver::Argument cacheCommand = 1542;
    const auto [command, number, capacity, unused, destination, length, unused2, unused3] = arguments;
    if (command != cacheCommand)
        return 0;
    const std::lock_guard lock(m_mutex);
    if (request == HasCache)
        return m_config.cachedFrames > 0;
    // The age counts back from the next number. If `m_counter` is 10 and three records are cached,
    // number 9 has age 1 and is the last element, and number 7 has age 3 and is the first. Number
    // 10 gives 0, and number 12 wraps around to a huge value, so the check below refuses both.
    const std::uint64_t age = m_counter - std::uint64_t(number);
    if (request != CachedRecord || !destination || age == 0 || age > m_cache.size())
        return 0;
    const Common::BufferHandle& record = m_cache[m_cache.size() - age];
    if (std::uint64_t(capacity) < record->getSize())
        return 0;
    // The arguments carry addresses as integers. The lock is still held, so `makeRecord` can't
    // remove the record during the copy.
    std::memcpy(reinterpret_cast<void*>(destination), record->getData(), record->getSize());
    if (length)
        *reinterpret_cast<std::uint64_t*>(length) = record->getSize();
    return 1;
}
