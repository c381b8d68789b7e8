#include "tests/supplementary/gevfilter/service/filter_service.h"

#include "interfaces/packet_filter.h"
#include "tests/supplementary/gevfilter/service/filter_socket.h"

#include <ctime>
#include <stdexcept>
#include <utility>

#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

FilterService::FilterService() : m_socket(openFilterSocket()) {
    constexpr int firstHandedOver = 3;
    // Create a copy that isn't closed when the program starts, even if the socket already has this number.
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, m_socket, firstHandedOver);
    const char* const arguments[] = {"sh", "-c", "LISTEN_PID=$$ LISTEN_FDS=1 exec \"$0\"", FILTER_SERVICE,
                                     nullptr};
    const int error =
        posix_spawn(&m_process, "/bin/sh", &actions, nullptr, const_cast<char**>(arguments), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error != 0)
        throw std::runtime_error("The packet filter can't be started.");
}

FilterService::~FilterService() {
    end();
    close(m_socket);
}

int FilterService::end() {
    int status = 0;
    // This notifies the service that no program can connect any more.
    shutdown(m_socket, SHUT_RDWR);
    unlink(PacketFilter::socketPath);
    if (m_process > 0)
        waitpid(std::exchange(m_process, -1), &status, 0);
    return status;
}

double FilterService::processorSeconds() const {
    clockid_t clock;
    timespec time{};
    if (clock_getcpuclockid(m_process, &clock) == 0)
        clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}
