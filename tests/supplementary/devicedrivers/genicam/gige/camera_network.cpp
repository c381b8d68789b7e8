/*
 * Gives the process a private network made of two Linux network namespaces joined by a virtual
 * cable. The process moves into the first one, and a forked child that only waits keeps the second
 * one open. Threads and commands reach the second through the child's entry in /proc, so
 * everything at the cameras' end depends on `m_keeper` being alive. The constructor builds all
 * this in a fixed order: namespaces, child, loopback interfaces, cable.
 */
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"

#include <QFile>
#include <QNetworkInterface>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>

#include <fcntl.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

CameraNetwork* theInstance = nullptr;

bool writeFile(const char* path, const QByteArray& text) {
    QFile file(path);
    return file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) && file.write(text) == text.size();
}

bool run(const QByteArray& command) {
    return std::system(command.constData()) == 0;
}

} // namespace

CameraNetwork::CameraNetwork() {
    theInstance = this;
    make();
}

CameraNetwork::~CameraNetwork() {
    theInstance = nullptr;
    // Without a child, `m_keeper` is -1, and `kill` would then signal every process that it may.
    if (m_keeper > 0) {
        kill(m_keeper, SIGKILL);
        waitpid(m_keeper, nullptr, 0);
    }
}

CameraNetwork* CameraNetwork::instance() {
    return theInstance;
}

void CameraNetwork::make() {
    // Read the IDs before `unshare`: in a new user namespace without a mapping, they no longer
    // show the real user.
    const QByteArray user = QByteArray::number(getuid()), group = QByteArray::number(getgid());
    // Administrators don't need a user namespace, and stay administrators.
    const bool isAdministrator = unshare(CLONE_NEWNET) == 0;
    if (!isAdministrator && unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) {
        m_problem =
            "this machine allows no networks of one's own (unshare: " + QByteArray(std::strerror(errno)) +
            ')';
        return;
    }
    if (!isAdministrator) {
        // The kernel accepts the group mapping of an ordinary user only after `setgroups` is
        // denied. User 1000 writes "0 1000 1" and so becomes root in here.
        writeFile("/proc/self/setgroups", "deny");
        writeFile("/proc/self/uid_map", "0 " + user + " 1");
        writeFile("/proc/self/gid_map", "0 " + group + " 1");
    }

    int ready[2];
    if (pipe(ready) != 0)
        return;
    m_keeper = fork();
    if (m_keeper == 0) {
        // The child also ends if this process dies without running the destructor.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        const char isDone = unshare(CLONE_NEWNET) == 0;
        if (write(ready[1], &isDone, 1) == 1)
            for (;;)
                pause();
        _exit(1);
    }
    char isDone = 0;
    // Wait for the child's report, because until its `unshare` its /proc entry still leads to this
    // process's network.
    const bool hasReported = read(ready[0], &isDone, 1) == 1;
    close(ready[0]);
    close(ready[1]);
    if (!hasReported || !isDone || !run("ip link set lo up") || !runAtCameraSide("ip link set lo up") ||
        !layCable()) {
        m_problem = "the network can't be made (is iproute2 installed?)";
        return;
    }
}

bool CameraNetwork::layCable() const {
    // Use a fixed MAC address, because real adapters keep theirs.
    if (!run("ip link add ve0 address 02:00:00:00:00:01 type veth peer name ve1 netns " +
             QByteArray::number(m_keeper) +
             " && ip address add 10.78.0.1/24 dev ve0 && ip link set ve0 up && ip route add default dev ve0"))
        return false;
    setPlugged(true);
    // The system needs a moment to notice the cable.
    while (
        !QNetworkInterface::interfaceFromName(interfaceName).flags().testFlag(QNetworkInterface::IsRunning))
        usleep(1000);
    return true;
}

bool CameraNetwork::replaceAdapter() const {
    // Deleting one end of a veth pair deletes the other, so `layCable` can create both again.
    return run("ip link delete ve0") && layCable();
}

void CameraNetwork::enterCameraSide() const {
    const QByteArray path = "/proc/" + QByteArray::number(m_keeper) + "/ns/net";
    const int network = open(path.constData(), O_RDONLY | O_CLOEXEC);
    if (network < 0 || setns(network, CLONE_NEWNET) != 0)
        std::abort();
    close(network);
}

void CameraNetwork::setPlugged(bool isPlugged) const {
    // Taking ve1 down deletes its routes, so plugging in must add the default route again.
    runAtCameraSide(isPlugged ? "ip link set ve1 up && ip route add default dev ve1"
                              : "ip link set ve1 down");
}

QByteArray CameraNetwork::cameraSidePrefix() const {
    return "nsenter --net=/proc/" + QByteArray::number(m_keeper) + "/ns/net ";
}

bool CameraNetwork::runAtCameraSide(const QByteArray& command) const {
    // The inner shell makes all parts of a compound command run at the cameras' end. The command
    // itself can't contain single quotes.
    return run(cameraSidePrefix() + "sh -c '" + command + "'");
}
