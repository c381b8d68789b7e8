// Lets the users of this computer open its USB3 Vision cameras.
//     u3vsetup                          shows the wizard, for all users
//     u3vsetup /u                       uninstalls all cameras without asking for confirmation
//     u3vsetup /install 1209:0001 …     installs these models; the wizard runs this as root
//     u3vsetup /uninstall 1209:0001 …

#include "installers/common/attempt.h"
#include "installers/u3vsetup/device_manager.h"
#include "installers/u3vsetup/u3v_wizard.h"

#include <QApplication>
#include <QIcon>

#include <cstring>
#include <iostream>

#include <unistd.h>

namespace {

/// Prints `problems` and returns the exit code.
int report(const std::string& problems) {
    if (!problems.empty())
        std::cerr << problems << '\n';
    return problems.empty() ? 0 : 1;
}

/// Returns the command that runs this program as root.
QStringList asRoot() {
    const QString program = QCoreApplication::applicationFilePath();
    return geteuid() == 0 ? QStringList{program} : QStringList{"pkexec", program};
}

int change(Computer& computer, bool isInstall, const QStringList& models) {
    if (geteuid() != 0)
        return report("The Ventrock USB3 Vision installer must be run as an administrator!");
    std::vector<std::function<void()>> steps;
    for (const QString& text : models) {
        const auto model = UsbModel::fromText(text);
        if (!model)
            return report(text.toStdString() + " is no camera's vendor and product, such as 1209:0001.");
        steps.push_back([&computer, isInstall, model = *model] {
            isInstall ? InstalledCameras::install(computer, model)
                      : InstalledCameras::uninstall(computer, model);
        });
    }
    return report(attemptAll(steps));
}

int uninstallAll(Computer& computer) {
    QStringList command = asRoot() << "/uninstall";
    const auto installed = InstalledCameras::list(computer);
    for (const InstalledCameras::Entry& entry : installed)
        command.append(entry.model.text());
    if (installed.empty())
        return 0;
    return report(attemptAll({[&] { computer.run(command[0], command.mid(1)); }}));
}

} // namespace

int main(int argc, char** argv) {
    Computer computer;
    const QString action = QString(argv[argc > 1 ? 1 : 0]).toLower();
    if (action == "/install" || action == "/uninstall" || action == "/u") {
        const QCoreApplication application(argc, argv);
        if (action == "/u")
            return uninstallAll(computer);
        return change(computer, action == "/install", QCoreApplication::arguments().mid(2));
    }
    QApplication application(argc, argv);
    QApplication::setWindowIcon(QIcon(":/images/icons/ostrel.ico"));
    const DeviceManager manager(computer, asRoot());
    U3VWizard wizard(manager);
    wizard.show();
    return QApplication::exec();
}
