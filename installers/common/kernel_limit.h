#pragma once

#include "installers/common/computer.h"

/// One of the kernel's limits that cameras need higher: at once, and whenever the computer starts.
struct KernelLimit {
    /// Here the kernel tells and takes the value. 0: no limit.
    QString value;
    qint64 wanted;
    /// The system reads this file when it starts.
    QString file;
    /// Its content: "%1" stands for the value.
    QString setting;

    bool isRaised(const Computer& computer) const { return computer.has(file); }
    /// A higher one stays.
    void raise(Computer& computer) const;
    /// To what it was before, unless somebody else has changed it since.
    void restore(Computer& computer) const;
};
