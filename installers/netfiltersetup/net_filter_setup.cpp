/*
 * Installs or removes two independent aids for network cameras, a larger receive buffer and the
 * packet filter service, and reports to the console. `run` chooses the action from the arguments
 * and holds the lock while `install` or `uninstall` works. Both collect the errors of their steps
 * with `attemptAll`, so one failure doesn't prevent the other step, and return whether there were
 * none. Other exceptions are reported by `run`.
 */
#include "installers/netfiltersetup/net_filter_setup.h"

#include "installers/common/attempt.h"
#include "installers/common/kernel_limit.h"
#include "installers/netfiltersetup/packet_filter_service.h"
#include "installers/netfiltersetup/setup_lock.h"

#include <algorithm>
#include <exception>
#include <string>
#include <vector>

#include <grp.h>
#include <pwd.h>

namespace {

const char displayName[] = "Ventrock GigE Vision Filter Driver", componentName[] = "QV_netfilter";

/// With the system's default limit, a camera that sends 1 Gbit/s loses half of its frames.
const KernelLimit receiveBuffer{"/proc/sys/net/core/rmem_max", 32 << 20,
                                "/etc/sysctl.d/30-ostrel-cameras.conf", "net.core.rmem_max = %1"};

bool isInGroup(const QByteArray& userName, const char* groupName) {
    const passwd* const user = getpwnam(userName);
    const group* const wanted = getgrnam(groupName);
    if (!user || !wanted)
        return false;
    // Keeps the number, because later lookups may overwrite the entry that `getgrnam` returned.
    const gid_t wantedId = wanted->gr_gid;
    int count = 0;
    // With room for 0 groups, the first call only stores the needed number in `count`. The second
    // fills the list, which includes the user's main group.
    getgrouplist(userName, user->pw_gid, nullptr, &count);
    std::vector<gid_t> groups(count);
    getgrouplist(userName, user->pw_gid, groups.data(), &count);
    return std::find(groups.begin(), groups.end(), wantedId) != groups.end();
}

} // namespace

int NetFilterSetup::run(const QStringList& arguments) {
    // Case doesn't matter, so "/Install" and "/INSTALL" are equal. Without arguments, it installs
    // as with "/Install", but also reports success.
    const QString action = arguments.value(0).toLower();
    const bool isUninstall = action == "/uninstall";
    if (!arguments.isEmpty() && action != "/install" && !isUninstall) {
        m_console << "Unknown option \"" << arguments.first().toStdString()
                  << "\". Use /Install or /Uninstall.\n";
        return 1;
    }
    try {
        // Lives until the `return` below has finished, so the lock covers the whole action.
        const SetupLock lock(m_computer, m_options.lockTimeout);
        return (isUninstall ? uninstall() : install(arguments.isEmpty())) ? 0 : 1;
    } catch (const std::exception& problem) {
        m_console << problem.what() << '\n';
        return 1;
    }
}

/// Raises the limit of the receive buffer and installs the packet filter. If one of them fails, the other is
/// still done, because each helps without the other.
bool NetFilterSetup::install(bool reportsSuccess) {
    m_console << "Installing " << displayName << "...\n";
    const std::string problems = attemptAll({
        [&] {
            // An earlier version may have stored a different limit, which `raise` wouldn't replace.
            attemptAll({[&] { receiveBuffer.restore(m_computer); }});
            // Runs even if `restore` has failed, because the errors that the inner `attemptAll`
            // returns are dropped.
            receiveBuffer.raise(m_computer);
            m_console << "Up to " << m_computer.read(receiveBuffer.value).trimmed().toStdString()
                      << " bytes of a camera's pictures may wait now while the computer is busy.\n";
        },
        [&] {
            PacketFilterService::install(m_computer, m_options.service);
            // Only reached if the service has been installed, because an exception ends this step.
            checkGroup();
        },
    });
    if (!problems.empty())
        m_console
            << "The filter driver could not be installed!\n\n"
            << problems
            << "\n\nNOTE: This driver ensures the best performance from GigE Vision cameras in Rivora and "
               "Ostrel but it is not absolutely required.\n";
    else if (reportsSuccess)
        m_console << "Successfully installed network service\n";
    return problems.empty();
}

bool NetFilterSetup::uninstall() {
    m_console << "Uninstalling " << displayName << "...\n";
    // Having nothing to remove counts as success, so the exit code is 0.
    if (!PacketFilterService::isInstalled(m_computer) && !receiveBuffer.isRaised(m_computer)) {
        m_console << "Couldn't get an interface pointer to " << componentName << ": it isn't installed.\n";
        return true;
    }
    const std::string problems = remove();
    if (!problems.empty())
        m_console << "Failed to uninstall " << componentName << ".\n\nPossible cause:\n\n"
                  << problems << '\n';
    return problems.empty();
}

/// Undoes the installation. Returns the errors, or an empty string.
std::string NetFilterSetup::remove() {
    return attemptAll({
        [&] { receiveBuffer.restore(m_computer); },
        [&] { PacketFilterService::uninstall(m_computer); },
    });
}

void NetFilterSetup::checkGroup() {
    const std::string userName = m_options.user.toStdString();
    // Only a hint, which doesn't make the installation fail. Without a user name, there is nobody
    // to check. If the group doesn't exist, the hint appears too.
    if (!userName.empty() && !isInGroup(m_options.user.toUtf8(), "video"))
        m_console << userName << " must belong to the group \"video\" to use the filter driver. Type\n\n    "
                  << "sudo adduser " << userName << " video\n\nand log in again.\n";
}
