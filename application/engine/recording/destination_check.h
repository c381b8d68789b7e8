#pragma once

#include <QString>

#include <future>
#include <string>

/// Whether recordings can be written to a folder, which is made when it is missing. A sleeping disk takes its
/// time to tell, a network drive that is gone never answers. From any thread.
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

/// What is wrong when the drive isn't there on which the folder was the last time; empty: nothing. The drive
/// may have left its mount folder behind: what is written there goes to the system's drive. For a thread that
/// may wait.
std::string driveProblem(const QString& folder);
/// The user has chosen the folder, on whatever drive it is now.
void acceptDrive(const QString& folder);

} // namespace Ostrel::DestinationCheck
