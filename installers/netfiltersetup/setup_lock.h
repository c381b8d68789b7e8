#pragma once

#include "installers/common/computer.h"

#include <chrono>

/// Only one such program changes the computer at a time: this one, as long as this lives.
class SetupLock {
public:
    /// Raises who has it, when that takes longer.
    SetupLock(const Computer& computer, std::chrono::milliseconds timeout);
    SetupLock(const SetupLock&) = delete;
    SetupLock& operator=(const SetupLock&) = delete;
    ~SetupLock();

private:
    int m_file;
};
