#pragma once

#include "application/engine/operations/record.h"

#include <vector>

namespace Ostrel {

using Records = std::vector<boost::shared_ptr<Record>>;

/// Registers the closed `Record`s of one recording. With `mayAsk` the user gives it a name when
/// the settings say so. Returns the recording's folder, or nothing when it isn't on a drive.
QString handOverRecording(const Records& records, bool mayAsk);

/// Offers to delete what a recording that failed to start has left on the disk.
void cleanUpRecording(const Records& records);

} // namespace Ostrel
