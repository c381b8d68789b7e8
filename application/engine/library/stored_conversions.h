#pragma once

#include "interfaces/export_filter.h"

#include <future>
#include <memory>

namespace Ostrel {

class FileSink;

/// Brings the conversions of a recording's streams to its file. They change many times a second while the
/// user drags a slider, and the drive may be silent: another thread stores them, one after the other, and of
/// those that came meanwhile each stream's latest. The main thread's own.
class StoredConversions {
public:
    explicit StoredConversions(const boost::shared_ptr<FileSink>& reader);
    void store(const Lumetra::ExportFilter::CameraData& stream);
    /// There when the file has them all. The reader is to stay open until then.
    std::shared_future<void> areStored() const { return m_areStored; }

private:
    struct Changes;
    std::shared_ptr<Changes> m_changes;
    std::shared_future<void> m_areStored;
};

} // namespace Ostrel
