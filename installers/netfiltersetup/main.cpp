// Prepares this computer for GigE Vision cameras, or undoes that. Run it with sudo:
//     netfiltersetup [/Install | /Uninstall]

#include "installers/netfiltersetup/net_filter_setup.h"

#include <QCoreApplication>

#include <iostream>

#include <unistd.h>

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    if (geteuid() != 0) {
        std::cout << "The Ventrock GEV Filter Driver installer must be run as an administrator! Type\n\n"
                  << "    sudo '" << QCoreApplication::applicationFilePath().toStdString() << "'\n";
        return 1;
    }
    Computer computer;
    NetFilterSetup setup(
        computer, {QCoreApplication::applicationDirPath() + "/netfilter", qEnvironmentVariable("SUDO_USER")},
        std::cout);
    return setup.run(QCoreApplication::arguments().mid(1));
}
