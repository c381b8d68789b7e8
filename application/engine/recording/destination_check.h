#pragma once

#include <QString>

#include <future>
#include <string>

/// Checks whether recordings can be written to a folder, which is created if it is missing. Thread-safe.
///
/// Recordings are written only to folders that have passed this check. It runs in the background, because a
/// sleeping disk takes several seconds to respond, and a network drive that is gone never does. The check
/// fails if a drive is missing that was mounted the last time, see `driveProblem`.
namespace Ostrel::DestinationCheck {

struct Result {
    /// What is wrong with it; empty: nothing.
    std::string problem;
    /// There may be some space that formats keep free.
    bool isFull = false;
};
using PendingResult = std::shared_future<Result>;

/// On a thread that nobody has to wait for.
PendingResult start(const QString& folder, const QString& format);
/// Returns true if the check has finished, or if `result` is empty because no check was started.
bool isFinished(const PendingResult& result);
/// What is known to be wrong. A drive that hasn't answered by now doesn't.
std::string problem(const PendingResult& result, const QString& folder);
/// For a thread that may wait.
std::string run(const QString& folder, const QString& format);

/// Returns an error message if the folder was on another drive the last time and that drive isn't mounted;
/// otherwise an empty string. An unmounted drive may leave its empty mount folder behind, and recordings
/// written there would fill the system's drive. May wait for a drive, so it must not be called on the main
/// thread.
std::string driveProblem(const QString& folder);
/// The user has chosen the folder, on whatever drive it is now.
void acceptDrive(const QString& folder);

} // namespace Ostrel::DestinationCheck
