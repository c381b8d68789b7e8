#pragma once

#include "interfaces/export_filter.h"

#include <future>
#include <memory>

namespace Ostrel {

class FileSink;

/// Stores the conversions of a recording's streams in its file. Main thread only.
///
/// Conversions change many times per second while the user is dragging a slider, and the drive may be
/// unresponsive. So another thread stores them one after the other. If a stream's conversion changes several
/// times in the meantime, only the latest one is stored.
class StoredConversions {
public:
    explicit StoredConversions(const boost::shared_ptr<FileSink>& reader);
    void store(const Lumetra::ExportFilter::CameraData& stream);
    /// Ready once no conversion is waiting to be stored any more. The reader must stay open until then.
    std::shared_future<void> areStored() const { return m_areStored; }

private:
    struct Changes;
    std::shared_ptr<Changes> m_changes;
    std::shared_future<void> m_areStored;
};

} // namespace Ostrel
