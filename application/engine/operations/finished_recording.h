#pragma once

#include "application/engine/operations/record.h"

#include <vector>

namespace Ostrel {

using Records = std::vector<boost::shared_ptr<Record>>;

/// Registers the closed `Record`s of one recording, under the name that the user gives it when
/// the settings have it asked for.
void handOverRecording(const Records& records);

/// Offers to delete what a recording that failed to start has left on the disk.
void cleanUpRecording(const Records& records);

} // namespace Ostrel
