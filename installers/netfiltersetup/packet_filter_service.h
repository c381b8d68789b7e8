#pragma once

#include "installers/common/computer.h"

/// Installs the packet filter (`interfaces/packet_filter.h`) as a systemd service. systemd starts it when a
/// program connects.
namespace PacketFilterService {

bool isInstalled(const Computer& computer);
/// Installs or updates the service. Copies `program`, because a service must not run a file that an ordinary
/// user can change.
void install(Computer& computer, const QString& program);
/// Removes all parts of the service that exist. If some of that fails, continues with the rest and then
/// throws one exception with all errors.
void uninstall(Computer& computer);

} // namespace PacketFilterService
