#pragma once

#include <string>
#include <vector>

/// Like a network drive that is gone: while it lives, threads that do something with files below the folder
/// wait. The main thread has no business there: its calls go through, and are remembered. Link the library
/// `unresponsive_drive`; one at a time.
class UnresponsiveDrive {
public:
    explicit UnresponsiveDrive(const std::string& folder);
    /// It answers again.
    ~UnresponsiveDrive();
    UnresponsiveDrive(const UnresponsiveDrive&) = delete;

    /// What the main thread has done there, such as "open /mnt/a.vl".
    static std::vector<std::string> callsOfMainThread();
};
