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

/// A format of a recording that is to begin. The drives that it needs have been asked whether they are awake:
/// that of its folder, and those with files of the cameras' conversions. None in memory.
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

/// The chosen recording formats. Those that can be used are open for their settings; they record nothing.
class RecordFormats {
public:
    /// Opens them. False: these had been chosen before.
    bool choose(const QVector<FileSink::Settings>& formats);
    /// In the order in which they were chosen.
    const QVector<boost::shared_ptr<FileSink>>& open() const { return m_open; }
    void close() { m_open.clear(); }

    RecordDestinations startDestinationChecks(const std::map<CameraKey, CameraHandle>& cameras) const;

private:
    QVector<FileSink::Settings> m_chosen;
    QVector<boost::shared_ptr<FileSink>> m_open;
};

} // namespace Ostrel
