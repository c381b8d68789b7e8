#pragma once

#include "interfaces/compressed_frame.h"
#include "interfaces/conversion_filter.h"

#include <optional>

namespace Common::ConversionFilter {

/// A record with its position among the camera's other records.
struct NumberedRecord {
    CompressedFrame frame;
    /// Owns the bytes of `frame`.
    BufferHandle bytes;
    /// The frame's number in its recording. For live frames, the counter in the record.
    std::uint64_t number;
    Timestamp time;
};

/// Provides the camera's earlier records: from its recording or, for live cameras, from a driver that keeps
/// them for a while.
class RecordSource {
public:
    RecordSource(const boost::shared_ptr<GenericConversionFilter>& host, void* context);

    /// Returns true if the program shows live cameras.
    bool isLive() const;
    /// Returns nothing if the record isn't available.
    std::optional<NumberedRecord> fetch(std::uint64_t number) const;

private:
    FrameHandle fromDriver(std::uint64_t number) const;

    const boost::shared_ptr<GenericConversionFilter> m_host;
    void* const m_context;
    bool m_driverKeepsRecords = false;
};

} // namespace Common::ConversionFilter
