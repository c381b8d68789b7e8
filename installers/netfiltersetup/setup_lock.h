#pragma once

#include "installers/common/computer.h"

#include <chrono>

/// Holds a system-wide lock, so that only one `netfiltersetup` at a time changes the computer.
class SetupLock {
public:
    /// Waits for the lock. After `timeout`, throws an exception that names the program holding it.
    SetupLock(const Computer& computer, std::chrono::milliseconds timeout);
    SetupLock(const SetupLock&) = delete;
    SetupLock& operator=(const SetupLock&) = delete;
    ~SetupLock();

private:
    int m_file;
};
