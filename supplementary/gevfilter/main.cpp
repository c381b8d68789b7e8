/*
 * Runs the service on the one socket that systemd passes in, until the service has nothing left to
 * do. The exit code is 1 if no such socket was passed or an exception ends the service.
 */
#include "supplementary/gevfilter/service.h"

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <string>

#include <unistd.h>

namespace {

/// The number under which systemd passes the first socket to a service.
constexpr int firstHandedOver = 3;

bool isSocketHandedOver() {
    const char* const process = std::getenv("LISTEN_PID");
    const char* const count = std::getenv("LISTEN_FDS");
    // Child processes inherit these variables, so they only count if LISTEN_PID names this very
    // process.
    return process && count && process == std::to_string(getpid()) && std::atoi(count) == 1;
}

} // namespace

int main() {
    if (!isSocketHandedOver()) {
        std::fprintf(stderr,
                     "The system starts this program when a camera needs it: netfiltersetup sees to that.\n");
        return 1;
    }
    try {
        Service(firstHandedOver).run();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
