/*
 * Fetches a camera's records by number and returns each one parsed, together with its own copy of
 * the bytes. Each request asks the host anew whether the cameras are live, which decides between
 * the driver and the recording. Exceptions from the host become fallback values instead of
 * reaching the caller.
 */
#include "software/conversion_filters/h264cvt/record_source.h"

namespace Common::ConversionFilter {

namespace {

/// Requests to the driver about the records that it keeps.
constexpr int recordRequest = 1542;
enum DriverRequest : std::uint16_t { KeepsRecords = 0, CopyRecord = 1 };

constexpr std::uint64_t maxRecordSize = 8 * 1024 * 1024;

/// Returns `fallback` if there is no host, or if the host throws because the camera doesn't exist.
template <typename Call, typename Result = std::invoke_result_t<Call, GenericConversionFilter&>>
Result callHost(const boost::shared_ptr<GenericConversionFilter>& host, const Call& call,
                Result fallback = {}) {
    try {
        return host ? call(*host) : fallback;
    } catch (...) {
        return fallback;
    }
}

} // namespace

RecordSource::RecordSource(const boost::shared_ptr<GenericConversionFilter>& host, void* context)
    : m_host(host), m_context(context) {
    // Asked once and remembered. Without a host or after an exception it is false, and fromDriver
    // then returns nothing.
    m_driverKeepsRecords = callHost(m_host, [&](auto& host) {
        return host.controlCamera(m_context, KeepsRecords, recordRequest, 0, 0, 0, 0, 0, 0, 0) != 0;
    });
}

bool RecordSource::isLive() const {
    // Without an answer the camera counts as live, so fetch doesn't try a recording.
    return callHost(
        m_host, [&](auto& host) { return host.isLive(m_context); }, true);
}

std::optional<NumberedRecord> RecordSource::fetch(std::uint64_t number) const {
    const auto fromRecording = [&](auto& host) { return host.cameraFrame(m_context, number); };
    const FrameHandle frame = isLive() ? fromDriver(number) : callHost(m_host, fromRecording);
    const BufferHandle buffer = frame ? frame->getBuffer() : nullptr;
    const auto found = buffer ? CompressedFrame::read({buffer->getData(), buffer->getSize()}) : std::nullopt;
    if (!found)
        return std::nullopt;
    // The buffers of recorded frames are as large as a decoded picture, so copy only the record.
    const BufferHandle bytes = Buffer::create(buffer->getData(), found->recordSize());
    // Parsed again from the copy so that the frame refers to bytes that the record itself owns,
    // not to the host's buffer.
    return NumberedRecord{*CompressedFrame::read({bytes->getData(), bytes->getSize()}), bytes, number,
                          frame->getTimestamp()};
}

FrameHandle RecordSource::fromDriver(std::uint64_t number) const {
    if (!m_driverKeepsRecords)
        return {};
    const BufferHandle buffer = Buffer::create(maxRecordSize);
    std::uint64_t length = 0;
    callHost(m_host, [&](auto& host) {
        return host.controlCamera(m_context, CopyRecord, recordRequest, std::intptr_t(number), maxRecordSize,
                                  0, reinterpret_cast<std::intptr_t>(buffer->getData()),
                                  reinterpret_cast<std::intptr_t>(&length), 0, 0);
    });
    // If the call throws before it writes a length, 0 remains and the buffer becomes empty. The
    // minimum keeps the size within the allocation.
    buffer->setSize(std::min(length, maxRecordSize));
    return Frame::create({}, buffer, {}, number);
}

} // namespace Common::ConversionFilter
