#include "supplementary/filefilt/shared_source.h"

#include <array>
#include <cstring>
#include <stdexcept>
#include <utility>

using namespace std::chrono_literals;

namespace {

/// How samples are handed over. In the info block, this struct follows the numbers that describe the samples.
struct Handover {
    std::uint32_t blockSize;
    /// In milliseconds.
    std::uint32_t startDelay;
    /// Names of the sample block, the ready event and the complete event. Empty names stand for the defaults.
    std::array<char[64], 3> names;
    /// Written by the reader when it connects.
    std::uint32_t attached;
};

/// Status of a sample block without a sample. The status is the first byte, and the sample follows it.
constexpr std::uint8_t nothingToDeliver = 2;

constexpr auto sampleTimeout = 5s;

} // namespace

void SharedSource::openInfo() {
    if (!SharedBlock::exists(m_names.infoBlock))
        throw std::runtime_error(std::string("No program hands over ") + m_names.samples + '.');
    auto info = std::make_unique<SharedBlock>(m_names.infoBlock);
    if (!info->lock())
        throw std::runtime_error(std::string("Another program takes the ") + m_names.samples +
                                 " already. One pipeline can do several things with them: see \"tee\".");
    m_info = std::move(info);
}

std::string SharedSource::readInfo() const {
    std::string info(m_numbersSize + sizeof(Handover), 0);
    m_info->read(info.data(), info.size(), 0);
    return info;
}

std::unique_ptr<SharedSource::Connection> SharedSource::connect() {
    std::string info = readInfo();
    Format format = readFormat(info.data());
    Handover handover;
    std::memcpy(&handover, info.data() + m_numbersSize, sizeof handover);

    // The block must also contain the status byte.
    if (handover.blockSize == 0 || format.rows > (handover.blockSize - 1) / format.rowSize)
        throw std::runtime_error("The " + std::to_string(handover.blockSize) +
                                 " bytes of shared memory are too few for what they shall hold.");

    // Let the other program know which names are in use, and that there is a reader.
    const auto writeBack = [&](const auto& value) {
        const auto offset = reinterpret_cast<const char*>(&value) - reinterpret_cast<const char*>(&handover);
        m_info->write(&value, sizeof value, off_t(m_numbersSize) + offset);
    };
    const char* const defaults[] = {m_names.sampleBlock, m_names.readyEvent, m_names.completeEvent};
    std::array<std::string, 3> names;
    for (std::size_t i = 0; i < names.size(); ++i) {
        auto& name = handover.names[i];
        if (name[0] == 0) {
            std::strncpy(name, defaults[i], sizeof name);
            writeBack(name);
        }
        names[i].assign(name, strnlen(name, sizeof name));
    }
    handover.attached = 256;
    writeBack(handover.attached);
    std::memcpy(info.data() + m_numbersSize, &handover, sizeof handover);

    std::unique_ptr<Connection> connection(new Connection{std::move(info), std::move(format),
                                                          handover.startDelay, SharedBlock(names[0]),
                                                          SharedEvent(names[1]), SharedEvent(names[2])});
    if (connection->samples.size() < handover.blockSize)
        throw std::runtime_error("The shared memory \"" + names[0] + "\" is smaller than it should be.");
    return connection;
}

void SharedSource::start() {
    openInfo();
    std::unique_ptr<Connection> connection;
    try {
        connection = connect();
    } catch (...) {
        m_info.reset(); // another reader may use it now
        throw;
    }
    const std::lock_guard lock(m_mutex);
    m_connection = std::move(connection);
    m_count = 0;
    m_origin = std::exchange(m_wasDelayed, true) ? 0 : m_connection->startDelay * GST_MSECOND;
}

bool SharedSource::hasProgramRestarted() const try {
    return m_info->isReplaced(m_names.infoBlock) || readInfo() != m_connection->info;
} catch (const std::runtime_error&) {
    return true; // the other program is writing it
}

void SharedSource::connectAgain() {
    if (m_info->isReplaced(m_names.infoBlock))
        openInfo();
    m_connection->info.clear(); // if `connect` fails, this makes us try again
    std::unique_ptr<Connection> connection = connect();
    const std::lock_guard lock(m_mutex);
    m_origin = timeOf(m_count);
    m_count = 0;
    m_connection = std::move(connection);
    m_isConnectedAgain = true;
}

void SharedSource::stop() {
    m_connection->ready.wait(0ms);
    m_connection->complete.set();
    const std::lock_guard lock(m_mutex);
    m_connection.reset();
    m_info.reset();
}

GstFlowReturn SharedSource::create(GstBuffer*& buffer) {
    auto begin = std::chrono::steady_clock::now();
    bool isWarned = false;
    // Wait in short steps, so that `interrupt` takes effect soon.
    while (!m_isInterrupted) {
        const bool hadNothing = hasNothing();
        const bool isReady = m_connection->ready.wait(100ms);
        if (hasProgramRestarted()) {
            // The new program has set this event, unless it uses other events. Set it again, because `wait`
            // has reset it.
            if (isReady)
                m_connection->ready.set();
            try {
                connectAgain();
                begin = std::chrono::steady_clock::now();
                isWarned = false;
                continue;
            } catch (const std::runtime_error&) {
                // The new program may not have described its samples yet.
                if (isReady)
                    throw;
            }
        } else if (isReady) {
            // Set the complete event even if this fails, because the other program is waiting for it.
            const auto signalComplete = [](SharedEvent* event) { event->set(); };
            const std::unique_ptr<SharedEvent, decltype(signalComplete)> completeGuard(
                &m_connection->complete, signalComplete);
            if (hasNothing())
                continue;
            if (std::exchange(m_isConnectedAgain, false)) {
                if (!gst_base_src_negotiate(m_element))
                    return GST_FLOW_NOT_NEGOTIATED;
                gst_element_post_message(GST_ELEMENT(m_element),
                                         gst_message_new_latency(GST_OBJECT(m_element)));
            }
            buffer = readSample();
            setTimes(buffer);
            return GST_FLOW_OK;
        }
        const bool isLong = !isWarned && std::chrono::steady_clock::now() - begin >= sampleTimeout;
        if (isLong || (hadNothing && hasNothing()))
            m_connection->complete.set();
        if (isLong) {
            GST_ELEMENT_WARNING(
                m_element, RESOURCE, READ,
                ("No %s for 5 seconds: the program on the other side pauses, or has ended.", m_names.samples),
                (nullptr));
            isWarned = true;
        }
    }
    return GST_FLOW_FLUSHING;
}

bool SharedSource::hasNothing() const {
    std::uint8_t status = nothingToDeliver;
    // If the other program was restarted, it may just be creating the block.
    if (m_connection->samples.size() > 0)
        m_connection->samples.read(&status, 1, 0);
    return status == nothingToDeliver;
}

GstBuffer* SharedSource::readSample() const {
    const Format& format = m_connection->format;
    const std::uint64_t size = format.rows * format.stride, padding = format.stride - format.rowSize;
    std::unique_ptr<void, decltype(&g_free)> memory(g_try_malloc(size), g_free);
    if (!memory)
        throw std::runtime_error("There isn't enough memory.");
    auto* to = static_cast<std::uint8_t*>(memory.get());
    if (padding == 0)
        m_connection->samples.read(to, size, 1);
    else
        for (std::uint64_t row = 0; row < format.rows; ++row, to += format.stride) {
            m_connection->samples.read(to, format.rowSize, 1 + row * format.rowSize);
            std::memset(to + format.rowSize, 0, padding);
        }
    return gst_buffer_new_wrapped(memory.release(), size);
}

void SharedSource::setTimes(GstBuffer* buffer) {
    const std::lock_guard lock(m_mutex);
    const GstClockTime begin = timeOf(m_count), end = timeOf(m_count + 1);
    GST_BUFFER_OFFSET(buffer) = m_count++;
    GST_BUFFER_OFFSET_END(buffer) = m_count;
    GST_BUFFER_DURATION(buffer) = end - begin;
    // Otherwise, GStreamer sets the time of arrival.
    if (!gst_base_src_get_do_timestamp(m_element))
        GST_BUFFER_PTS(buffer) = begin;
}

GstClockTime SharedSource::timeOf(std::uint64_t sample) const {
    const Format& format = m_connection->format;
    return m_origin +
           gst_util_uint64_scale(sample, format.durationNumerator * GST_SECOND, format.durationDenominator);
}

GstCaps* SharedSource::caps() const {
    const std::lock_guard lock(m_mutex);
    return m_connection ? gst_caps_ref(m_connection->format.caps.get()) : nullptr;
}

std::optional<GstClockTime> SharedSource::duration() const {
    const std::lock_guard lock(m_mutex);
    return m_connection ? std::optional(timeOf(1) - timeOf(0)) : std::nullopt;
}

void SharedSource::noteLateness(GstClockTime timestamp, GstClockTimeDiff lateness) {
    const std::lock_guard lock(m_mutex);
    if (!m_connection)
        return;
    const GstClockTime duration = timeOf(1) - timeOf(0), next = timeOf(m_count);
    // Sinks also report delays of a millisecond, and samples that were already on their way. Ignore both.
    if (lateness > GstClockTimeDiff(duration) && timestamp + lateness + duration > next)
        m_origin += timestamp + lateness + duration - next;
}
