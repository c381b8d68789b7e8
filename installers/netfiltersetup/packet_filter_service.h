#pragma once

#include "installers/common/computer.h"

/// The packet filter (`interfaces/packet_filter.h`) as a service of systemd, which starts it when somebody
/// connects.
namespace PacketFilterService {

bool isInstalled(const Computer& computer);
/// `program` is copied: a service must not run a file that a user can change.
void install(Computer& computer, const QString& program);
/// Removes what is there of it. Raises the first problem, when all else is done.
void uninstall(Computer& computer);

} // namespace PacketFilterService
