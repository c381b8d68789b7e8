#pragma once

#include <QString>

#include <future>
#include <string>

/// Checks whether recordings can be written to a folder, which is created if it is missing. Thread-safe.
///
/// Recordings are written only to folders that have passed this check. It runs in the background, because a
/// sleeping disk takes several seconds to respond, and a disconnected network drive never does. The check
/// fails if a drive is missing that was mounted the last time, see `driveProblem`.
namespace Ostrel::DestinationCheck {

struct Result {
    /// Error message; empty if recordings can be written to the folder.
    std::string problem;
    /// True if the drive is full. It may still have some free space, because formats don't use all of it.
    bool isFull = false;
};
using PendingResult = std::shared_future<Result>;

/// Starts the check on a background thread, or returns the pending result if this folder is already being
/// checked.
PendingResult start(const QString& folder, const QString& format);
/// Returns true if the check has finished, or if `result` is empty because no check was started.
bool isFinished(const PendingResult& result);
/// Returns an error message, or an empty string if the folder can be used. If the check hasn't finished yet,
/// the drive is considered unresponsive.
std::string problem(const PendingResult& result, const QString& folder);
/// Runs the check and returns its result like `problem`. Waits for the drive, so it must not be called on the
/// main thread.
std::string run(const QString& folder, const QString& format);

/// Returns an error message if the folder was on another drive the last time and that drive isn't mounted;
/// otherwise an empty string. An unmounted drive may leave its empty mount folder behind, and recordings
/// written there would fill the system's drive. May wait for a drive, so it must not be called on the main
/// thread.
std::string driveProblem(const QString& folder);
/// Accepts the drive on which the folder is now. Call this when the user has chosen the folder.
void acceptDrive(const QString& folder);

} // namespace Ostrel::DestinationCheck
