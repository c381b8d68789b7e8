#pragma once

#include <string>
#include <vector>

/// Simulates an unresponsive network drive. While this object exists, threads that access files below
/// `folder` have to wait.
///
/// The main thread must never access a drive. If it does so anyway, it doesn't wait, but the calls are
/// recorded. Tests must link the library `unresponsive_drive`. Only one object may exist at a time.
class UnresponsiveDrive {
public:
    explicit UnresponsiveDrive(const std::string& folder);
    /// Makes the drive respond again.
    ~UnresponsiveDrive();
    UnresponsiveDrive(const UnresponsiveDrive&) = delete;

    /// Returns the calls that the main thread has made on this drive, such as "open /mnt/a.vl".
    static std::vector<std::string> callsOfMainThread();
};
