#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/recording/destination_check.h"
#include "application/engine/recording/file_sink.h"

#include <boost/shared_ptr.hpp>

#include <QVector>

#include <chrono>
#include <future>
#include <map>
#include <vector>

namespace Ostrel {

/// A format for a recording that is about to start, with pending checks whether the drives it needs respond:
/// the drive of its folder, and those with files for the cameras' conversions. A recording in memory needs no
/// checks.
struct RecordDestination {
    boost::shared_ptr<FileSink> format;
    DestinationCheck::PendingResult folderCheck;
    std::shared_future<void> conversionCheck;

    /// Raises what is known to be wrong.
    void check() const;
};
using RecordDestinations = std::vector<RecordDestination>;
/// Waits so long at most.
bool waitForChecks(const RecordDestinations& destinations, std::chrono::seconds timeout = {});
bool isOneFull(const RecordDestinations& destinations);

/// The recording formats that the user has chosen. Those that can be used stay open, so that their settings
/// can be shown and changed. Recordings are written by other `FileSink`s.
class RecordFormats {
public:
    /// Opens them. False: these had been chosen before.
    bool choose(const QVector<FileSink::Settings>& formats);
    /// In the order in which they were chosen.
    const QVector<boost::shared_ptr<FileSink>>& open() const { return m_open; }
    void close() { m_open.clear(); }

    /// Starts checking whether the drives respond that a recording of these cameras would need.
    RecordDestinations startDestinationChecks(const std::map<CameraKey, CameraHandle>& cameras) const;

private:
    QVector<FileSink::Settings> m_chosen;
    QVector<boost::shared_ptr<FileSink>> m_open;
};

} // namespace Ostrel
