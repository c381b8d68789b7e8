/*
 * Queues pictures between the receiving thread and the host's thread, with one mutex and one
 * condition variable for both modes. In ring mode, `pushFilled` queues the index of a buffer,
 * `advanceRing` then waits until the next one is free, and `takeFilledBuffer` lends the oldest to
 * the host. In hand-over mode, frames go through `pushHandedOver` and `takeFrame`.
 * `setHostBuffers` or `setDataType` selects the mode and lifts an earlier `requestStop`.
 */
#include "supplementary/devicedrivers/genicam/genicam_stream.h"

#include "common/data/video_data_type.h"

#include <algorithm>
#include <utility>

GenicamStream::GenicamStream() = default;
GenicamStream::~GenicamStream() = default;

// Ring mode

void GenicamStream::setHostBuffers(void** buffers, int count, int bufferSize, int payloadSize) {
    constexpr int neverWritten = 2;
    const std::lock_guard lock(m_mutex);
    m_isStopped = false;
    m_dataType.reset();
    m_hostBuffers = buffers;
    // With 10 buffers, the ring uses the indices 0 to 7.
    m_ringSize = std::max(1, count - neverWritten);
    m_ringIndex = 0;
    m_bufferSize = bufferSize;
    m_payloadSize = payloadSize;
}

void* GenicamStream::currentBuffer() const {
    return m_hostBuffers ? m_hostBuffers[m_ringIndex] : nullptr;
}

void GenicamStream::pushFilled(std::uint64_t frameTime, int index) {
    const std::lock_guard lock(m_mutex);
    m_filled.push_back({index < 0 ? m_ringIndex : index, frameTime});
    m_changed.notify_all();
}

bool GenicamStream::advanceRing() {
    std::unique_lock lock(m_mutex);
    // In a ring of 8, 7 filled buffers and 1 lent to the host make this wait, because the next
    // buffer in turn is the lent one.
    const auto isFree = [this] { return m_isStopped || int(m_filled.size()) + m_isOneLent < m_ringSize; };
    const bool mustWait = !isFree();
    m_changed.wait(lock, isFree);
    m_ringIndex = (m_ringIndex + 1) % m_ringSize;
    return mustWait;
}

int GenicamStream::takeFilledBuffer(std::uint64_t* frameTime) {
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, frameTimeout, [this] { return m_isStopped || !m_filled.empty(); });
    if (m_isStopped || m_filled.empty())
        return -1;
    const FilledBuffer filled = m_filled.front();
    m_filled.pop_front();
    // The buffer lent before returns to the ring without a separate call, so `advanceRing` may now
    // be able to continue.
    m_isOneLent = true;
    m_changed.notify_all();
    *frameTime = filled.frameTime;
    return filled.index;
}

// Hand-over mode

void GenicamStream::setDataType(const Common::DataTypeHandle& dataType) {
    const std::lock_guard lock(m_mutex);
    m_isStopped = false;
    m_dataType = dataType;
    m_bufferSize = dataType->getSize(true);
}

bool GenicamStream::isHandOverMode() const {
    return m_dataType != nullptr;
}

const Common::DataTypeHandle& GenicamStream::dataType() const {
    return m_dataType;
}

void GenicamStream::setHandOverOptions(const HandOverOptions& options) {
    m_handOverOptions = options;
}

bool GenicamStream::pushHandedOver(ReceivedFrame received, bool hasMemory) {
    constexpr std::size_t usual = 3;
    const std::lock_guard lock(m_mutex);
    // With 4 frames waiting and no memory, the oldest makes room for the new one, so 4 remain. The
    // caller counts this loss, unlike the one below.
    const bool isOneTooMuch = !hasMemory && m_handedOver.size() > usual;
    if (isOneTooMuch)
        m_handedOver.pop_front();
    m_handedOver.push_back(std::move(received));
    if (m_handOverOptions.maxWaitingFrames != 0 && m_handedOver.size() > m_handOverOptions.maxWaitingFrames) {
        m_handedOver.pop_front();
        countLostFrames(1);
    }
    m_changed.notify_all();
    return !isOneTooMuch;
}

bool GenicamStream::handedOverEmpty() const {
    const std::lock_guard lock(m_mutex);
    return m_handedOver.empty();
}

GenicamStream::ReceivedFrame GenicamStream::takeFrame(std::chrono::milliseconds timeout) {
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, timeout, [this] { return m_isStopped || !m_handedOver.empty(); });
    if (m_isStopped || m_handedOver.empty())
        return {};
    ReceivedFrame received = std::move(m_handedOver.front());
    m_handedOver.pop_front();
    // The count is only read here, so later frames repeat it until `takeLostFrames` sets it to 0.
    received.lostFrames = m_lostFrames;
    return received;
}

// Both modes

int GenicamStream::bufferSize() const {
    return m_bufferSize;
}

int GenicamStream::payloadSize() const {
    return m_payloadSize;
}

void GenicamStream::clear() {
    const std::lock_guard lock(m_mutex);
    m_handedOver.clear();
    m_filled.clear();
}

void GenicamStream::reset() {
    // `clear` locks the same mutex, which isn't recursive, so it must return before the lock
    // below.
    clear();
    const std::lock_guard lock(m_mutex);
    m_ringIndex = 0;
    m_isOneLent = false;
}

void GenicamStream::requestStop() {
    const std::lock_guard lock(m_mutex);
    m_isStopped = true;
    m_changed.notify_all();
}
