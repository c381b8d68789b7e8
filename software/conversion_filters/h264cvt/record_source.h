#pragma once

#include "interfaces/compressed_frame.h"
#include "interfaces/conversion_filter.h"

#include <optional>

namespace Common::ConversionFilter {

/// A camera's record with its place among the others.
struct NumberedRecord {
    CompressedFrame frame;
    /// Keeps the frame's bytes.
    BufferHandle bytes;
    /// Of the frame in its recording; live the record's own counter.
    std::uint64_t number;
    Timestamp time;
};

/// Where the records of the camera can be had once more: in its recording, or live from a driver
/// that keeps them for a while.
class RecordSource {
public:
    RecordSource(const boost::shared_ptr<GenericConversionFilter>& host, void* context);

    /// Whether the program shows live cameras.
    bool isLive() const;
    /// Nothing when it can't be had.
    std::optional<NumberedRecord> fetch(std::uint64_t number) const;

private:
    FrameHandle fromDriver(std::uint64_t number) const;

    const boost::shared_ptr<GenericConversionFilter> m_host;
    void* const m_context;
    bool m_driverKeepsRecords = false;
};

} // namespace Common::ConversionFilter
