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

    /// Throws if a check has failed or hasn't finished yet.
    void check() const;
};
using RecordDestinations = std::vector<RecordDestination>;
/// Waits for the checks, but no longer than `timeout`. Returns true if all of them have finished.
bool waitForChecks(const RecordDestinations& destinations, std::chrono::seconds timeout = {});
bool isOneFull(const RecordDestinations& destinations);

/// The recording formats that the user has chosen. Those that can be used stay open, so that their settings
/// can be shown and changed. Recordings are written by other `FileSink`s.
class RecordFormats {
public:
    /// Opens the chosen formats. Returns false if the same formats were chosen before.
    bool choose(const QVector<FileSink::Settings>& formats);
    /// Returns the open formats in the order in which they were chosen.
    const QVector<boost::shared_ptr<FileSink>>& open() const { return m_open; }
    void close() { m_open.clear(); }

    /// Starts to check whether the drives needed for a recording of these cameras respond.
    RecordDestinations startDestinationChecks(const std::map<CameraKey, CameraHandle>& cameras) const;

private:
    QVector<FileSink::Settings> m_chosen;
    QVector<boost::shared_ptr<FileSink>> m_open;
};

} // namespace Ostrel
