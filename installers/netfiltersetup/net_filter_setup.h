#pragma once

#include "installers/common/computer.h"

#include <chrono>
#include <ostream>
#include <string>

/// Prepares a computer for GigE Vision cameras, or undoes that. Installs the packet filter, and lets the
/// system buffer more of the cameras' packets while the computer is busy.
class NetFilterSetup {
public:
    struct Options {
        /// The packet filter's program.
        QString service;
        /// Who wants to use cameras; empty: not known.
        QString user;
        std::chrono::milliseconds lockTimeout = std::chrono::seconds(5);
    };
    NetFilterSetup(Computer& computer, Options options, std::ostream& console)
        : m_computer(computer), m_options(std::move(options)), m_console(console) {}

    /// With the program's arguments. Returns its exit code.
    int run(const QStringList& arguments);

private:
    bool install(bool reportsSuccess);
    bool uninstall();
    std::string remove();
    void checkGroup();

    Computer& m_computer;
    const Options m_options;
    std::ostream& m_console;
};
