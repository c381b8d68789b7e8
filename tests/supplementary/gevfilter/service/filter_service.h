#pragma once

#include <sys/types.h>

/// Runs the packet filter's program in the network of this process. Starts it in the same way as systemd.
/// Call `makeSocketFolder` first.
class FilterService {
public:
    FilterService();
    ~FilterService();

    /// Ends the service and returns its exit status. No program listens for connections afterwards.
    int end();
    double processorSeconds() const;

private:
    int m_socket;
    pid_t m_process = -1;
};
