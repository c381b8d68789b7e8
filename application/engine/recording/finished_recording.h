#pragma once

#include "application/engine/recording/record.h"

#include <set>
#include <vector>

namespace Ostrel {

using Records = std::vector<boost::shared_ptr<Record>>;

/// The one whose frames are in memory and nowhere else, or none.
boost::shared_ptr<Record> keptInMemory(const Records& records);

struct RegisteredRecording {
    /// The recording's; empty when it isn't on a drive.
    QString folder;
    bool canBeReviewed = false;
};
/// Registers the closed `Record`s of one recording. The last one of a series is opened, and the user gives it
/// a name if the settings say so, but not while one of the `abandoned` records still writes to the same
/// folder.
RegisteredRecording registerRecording(const Records& records, bool isLast,
                                      const std::set<boost::shared_ptr<Record>>& abandoned = {});

/// Offers to delete what a recording that failed to start has left on the disk.
void cleanUpRecording(const Records& records);

} // namespace Ostrel
