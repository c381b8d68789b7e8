#pragma once

#include "installers/common/computer.h"

/// One of the kernel's limits that is too low for cameras by default. `raise` sets it immediately, and for
/// every later start of the computer.
struct KernelLimit {
    /// The kernel's file that contains the limit, and in which it can be changed. If it contains 0, there is
    /// no limit.
    QString value;
    qint64 wanted;
    /// Configuration file that the system reads when it starts.
    QString file;
    /// The line in `file` that sets the limit. "%1" stands for the value.
    QString setting;

    bool isRaised(const Computer& computer) const { return computer.has(file); }
    /// Raises the limit to `wanted`. A higher limit stays as it is.
    void raise(Computer& computer) const;
    /// Restores the limit from before `raise`, unless it has been changed since.
    void restore(Computer& computer) const;
};
