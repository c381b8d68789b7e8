#pragma once

#include "application/engine/recording/record.h"

#include <set>
#include <vector>

namespace Ostrel {

using Records = std::vector<boost::shared_ptr<Record>>;

/// Returns the record whose frames exist only in memory, or null if there is none.
boost::shared_ptr<Record> keptInMemory(const Records& records);

struct RegisteredRecording {
    /// The recording's folder; empty if the recording isn't on a drive.
    QString folder;
    bool canBeReviewed = false;
};
/// Adds the closed `Record`s of one recording to the list of recordings. If `isLast` is true, opens the
/// recording and, depending on the settings, asks the user for its name. The name can't be changed while one
/// of the `abandoned` records still writes to the same folder.
RegisteredRecording registerRecording(const Records& records, bool isLast,
                                      const std::set<boost::shared_ptr<Record>>& abandoned = {});

/// Offers to delete the files of a recording that failed to start.
void cleanUpRecording(const Records& records);

} // namespace Ostrel
