#include "tests/supplementary/gevfilter/service/filter_socket.h"

#include "interfaces/packet_filter.h"

#include <cstring>
#include <filesystem>
#include <stdexcept>

#include <sched.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

using PacketFilter::socketPath;

bool makeSocketFolder() {
    return unshare(CLONE_NEWNS) == 0 && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("none", "/run", "tmpfs", 0, nullptr) == 0 &&
           std::filesystem::create_directory(std::filesystem::path(socketPath).parent_path());
}

int openFilterSocket() {
    const int result = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::strcpy(address.sun_path, socketPath);
    unlink(socketPath);
    if (bind(result, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(result, 8) != 0)
        throw std::runtime_error("The tests' packet filter can't begin.");
    return result;
}
