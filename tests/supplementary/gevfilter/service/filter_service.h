#pragma once

#include <sys/types.h>

/// The packet filter's program, started as systemd does, in this process's network. `makeSocketFolder` comes
/// before it.
class FilterService {
public:
    FilterService();
    ~FilterService();

    /// Its exit status. Afterwards nobody listens.
    int end();
    double processorSeconds() const;

private:
    int m_socket;
    pid_t m_process = -1;
};
