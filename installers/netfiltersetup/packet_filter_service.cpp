#include "installers/netfiltersetup/packet_filter_service.h"

#include "installers/common/attempt.h"
#include "interfaces/packet_filter.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <exception>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

const QString copiedProgram = "/usr/local/lib/ostrel/netfilter";
const QString socketUnit = "ostrel-netfilter.socket", serviceUnit = "ostrel-netfilter.service";

QString unitFile(const QString& unit) {
    return "/etc/systemd/system/" + unit;
}

/// Lets only members of the group "video" connect to the packet filter, and thus read what cameras send.
const char socketText[] = R"([Unit]
Description=Ventrock GigE Vision Filter Driver

[Socket]
ListenStream=%1
SocketGroup=video
SocketMode=0660
RemoveOnStop=yes

[Install]
WantedBy=sockets.target
)";

const char serviceText[] = R"([Unit]
Description=Ventrock GigE Vision Filter Driver

[Service]
ExecStart=%1
DynamicUser=yes
AmbientCapabilities=CAP_NET_RAW
CapabilityBoundingSet=CAP_NET_RAW
MemoryMax=50%
)";

bool hasSystemd(const Computer& computer) {
    return computer.has("/run/systemd/system");
}

} // namespace

bool PacketFilterService::isInstalled(const Computer& computer) {
    return computer.has(unitFile(socketUnit));
}

void PacketFilterService::install(Computer& computer, const QString& program) {
    if (!hasSystemd(computer))
        throw std::runtime_error("The packet filter is a service of systemd, which doesn't run here.");
    QFile source(program);
    if (!source.open(QFile::ReadOnly))
        throw std::runtime_error((program + " can't be read: " + source.errorString()).toStdString());
    const QByteArray content = source.readAll();
    const bool wasThere = isInstalled(computer);
    try {
        computer.write(copiedProgram, content, true);
        computer.write(unitFile(socketUnit), QString(socketText).arg(PacketFilter::socketPath).toUtf8());
        computer.write(unitFile(serviceUnit), QString(serviceText).arg(copiedProgram).toUtf8());
        computer.run("systemctl", {"daemon-reload"});
        // Stop the old version. The next program that connects to the packet filter starts the new one.
        if (wasThere)
            computer.run("systemctl", {"stop", serviceUnit});
        computer.run("systemctl", {"enable", "--now", socketUnit});
    } catch (const std::exception&) {
        if (!wasThere)
            attemptAll({[&] { uninstall(computer); }});
        throw;
    }
}

void PacketFilterService::uninstall(Computer& computer) {
    std::vector<std::function<void()>> steps;
    const bool isKnown = hasSystemd(computer) && isInstalled(computer);
    if (isKnown) {
        steps.push_back([&] { computer.run("systemctl", {"disable", "--now", socketUnit}); });
        steps.push_back([&] { computer.run("systemctl", {"stop", serviceUnit}); });
    }
    for (const QString& file : {unitFile(socketUnit), unitFile(serviceUnit), copiedProgram})
        steps.push_back([&computer, file] { computer.remove(file); });
    // Remove the folder, too, if it is empty.
    steps.push_back([&] { QDir().rmdir(QFileInfo(computer.path(copiedProgram)).path()); });
    if (isKnown)
        steps.push_back([&] { computer.run("systemctl", {"daemon-reload"}); });
    const std::string problems = attemptAll(steps);
    if (!problems.empty())
        throw std::runtime_error(problems);
}
