#pragma once

#include <QString>

#include <string>

/// Whether recordings can be written to a folder, which is made when it is missing. A network drive
/// that is gone never answers: nobody waits longer than some seconds for it. From any thread.
namespace Ostrel::DestinationCheck {

/// Begins to find out.
void ask(const QString& folder);
/// What is wrong with it; empty: nothing.
std::string await(const QString& folder, const QString& format);

} // namespace Ostrel::DestinationCheck
