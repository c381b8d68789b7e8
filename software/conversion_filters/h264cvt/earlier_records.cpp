/*
 * Gets single compressed records by their number, from the driver while the camera is live and
 * otherwise from the host's frames. Both sources deliver a `Frame`, so `fetch` can parse and copy
 * the record in the same way. Failed calls to the host become fallback values, and a record that
 * can't be read becomes an empty result.
 */
#include "software/conversion_filters/h264cvt/earlier_records.h"

namespace Common::ConversionFilter {

namespace {

/// What the driver is asked about the records that it keeps.
constexpr int recordRequest = 1542;
enum Question : std::uint16_t { KeepsRecords = 0, CopyRecord = 1 };

// Size of the buffer offered to the driver, and the limit for the length that it reports.
constexpr std::uint64_t largestRecord = 8 * 1024 * 1024;

/// Hosts throw for cameras that aren't there, and may be none.
template <typename Call, typename Result = std::invoke_result_t<Call>>
Result answer(const Call& call, Result fallback = {}) {
    try {
        return call();
    } catch (...) {
        return fallback;
    }
}

} // namespace

EarlierRecords::EarlierRecords(const boost::shared_ptr<GenericConversionFilter>& host, void* context)
    : m_host(host), m_context(context) {
    // Asked only once. Without such a driver, `fromDriver` returns null at once, without creating
    // the large buffer.
    m_driverKeepsRecords = answer([&] {
        return m_host->controlCamera(m_context, KeepsRecords, recordRequest, 0, 0, 0, 0, 0, 0, 0) != 0;
    });
}

bool EarlierRecords::isLive() const {
    // If the host can't answer, the camera counts as live, so `fetch` asks the driver.
    return answer([&] { return m_host->isLive(m_context); }, true);
}

std::optional<NumberedRecord> EarlierRecords::fetch(std::uint64_t number) const {
    const FrameHandle frame =
        isLive() ? fromDriver(number) : answer([&] { return m_host->cameraFrame(m_context, number); });
    const BufferHandle buffer = frame ? frame->getBuffer() : nullptr;
    const auto found = buffer ? CompressedFrame::read({buffer->getData(), buffer->getSize()}) : std::nullopt;
    if (!found)
        return std::nullopt;
    // Recorded frames come in buffers for whole pictures.
    const BufferHandle bytes = Buffer::create(buffer->getData(), found->recordSize());
    // Reads the record again from the copy, so that its parts point into `bytes`, which the result
    // keeps, and not into the larger buffer.
    return NumberedRecord{*CompressedFrame::read({bytes->getData(), bytes->getSize()}), bytes, number,
                          frame->getTimestamp()};
}

FrameHandle EarlierRecords::fromDriver(std::uint64_t number) const {
    if (!m_driverKeepsRecords)
        return {};
    const BufferHandle buffer = Buffer::create(largestRecord);
    // Stays 0 if the call throws, so the unwritten buffer isn't taken for a record.
    std::uint64_t length = 0;
    answer([&] {
        return m_host->controlCamera(m_context, CopyRecord, recordRequest, std::intptr_t(number),
                                     largestRecord, 0, reinterpret_cast<std::intptr_t>(buffer->getData()),
                                     reinterpret_cast<std::intptr_t>(&length), 0, 0);
    });
    buffer->setSize(std::min(length, largestRecord));
    return Frame::create({}, buffer, {}, number);
}

} // namespace Common::ConversionFilter
