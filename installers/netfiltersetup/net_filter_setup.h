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
        /// Path of the packet filter's program, which is copied when it is installed.
        QString service;
        /// Name of the user who wants to use cameras; empty if unknown.
        QString user;
        std::chrono::milliseconds lockTimeout = std::chrono::seconds(5);
    };
    NetFilterSetup(Computer& computer, Options options, std::ostream& console)
        : m_computer(computer), m_options(std::move(options)), m_console(console) {}

    /// Processes the program's command-line `arguments`, and returns its exit code.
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
