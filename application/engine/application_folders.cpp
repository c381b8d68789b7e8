/*
 * Works out where the program keeps its files and modules, and reads what a driver's description
 * file says about it. `directory` covers both: user folders are created under `userProductFolder`
 * on first use, while module folders lie beside the executable. Lookups by module name go through
 * `findModule` in the folder of the module's type. If a module can't be found, the user may be
 * asked through `Questions`.
 */
#include "application/engine/application_impl.h"
#include "application/engine/hosting/module_library.h"
#include "application/engine/questions.h"
#include "common/system/system.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>

namespace Ostrel {

namespace {

/// Returns the values of `key` in the description file next to a driver, in the order of the file.
QStringList descriptionValues(const QString& module, const QString& key) {
    QStringList values;
    const QString path = findModule(Application::moduleFolder(Application::DeviceDriver), module, ".inf");
    QFile file(path);
    if (path.isEmpty() || !file.open(QIODevice::ReadOnly | QIODevice::Text))
        return values;
    while (!file.atEnd()) {
        // A line counts only if it splits at '=' into exactly two parts: "Model = X1" yields "X1",
        // while "[Driver]" has one part and "Model = A=B" has three, so both are skipped.
        const QStringList parts = QString::fromUtf8(file.readLine()).split('=', Qt::SkipEmptyParts);
        if (parts.size() == 2 && parts[0].trimmed() == key)
            values += parts[1].trimmed();
    }
    return values;
}

QString madeUserFolder(const QString& name) {
    const QString folder = Application::userProductFolder() + '/' + name;
    QDir().mkpath(folder);
    return folder;
}

} // namespace

QString Application::directory(Directory kind) {
    switch (kind) {
    // Each folder is created only once: this function is called often, and later the drive with the home
    // folder may be unreachable.
    case Config: {
        static const QString folder = madeUserFolder("Config");
        return folder;
    }
    case Export: {
        static const QString folder = madeUserFolder("Export");
        return folder;
    }
    case Log: {
        static const QString folder = madeUserFolder("Log");
        return folder;
    }
    case FileFilters:
        return moduleFolder(FileFilter);
    case DeviceDrivers:
        return moduleFolder(DeviceDriver);
    case ConversionFilters:
        return moduleFolder(ConversionFilter);
    case CompressionFilters:
        return moduleFolder(CompressionFilter);
    case Docs:
        return QCoreApplication::applicationDirPath() + "/Docs";
    case ProgramData:
        return QString::fromUtf8(Common::System::programDataFolder().c_str()) + "/Ventrock/Ostrel";
    }
    return {};
}

QString Application::userProductFolder() {
    return QString::fromUtf8(Common::System::userFolder().c_str()) + "/Ventrock/Ostrel";
}

QString Application::moduleFolder(ModuleType type) {
    // Indexed with the enum value, so the order must be that of `ModuleType`. A type added at the
    // end needs a name here and a new upper bound in the check below.
    static constexpr const char* names[] = {"FileFilters", "DeviceDrivers", "ConversionFilters",
                                            "CompressionFilters"};
    if (type < FileFilter || type > CompressionFilter)
        return {};
    return QCoreApplication::applicationDirPath() + '/' + names[type];
}

QString Application::modulePath(ModuleType type, const QString& module, bool ask) {
    const QString folder = moduleFolder(type);
    const QString path = findModule(folder, module);
    // Text that `isModuleName` rejects gives an empty path. For a proper name without `ask`, the
    // result is where the module would be, so a path from here doesn't prove that the file exists.
    if (!path.isEmpty() || !isModuleName(module))
        return path;
    return ask ? Questions::instance().findModule(module) : folder + '/' + module;
}

QString Application::driverName(const QString& module) {
    // `value(0)` gives an empty string if the description file is missing or has no such line.
    return descriptionValues(module, "Name").value(0);
}

QStringList Application::driverModels(const QString& module) {
    return descriptionValues(module, "Model");
}

bool Application::openDriverNotes(const QString& module) {
    // Cut at the first dot: "camera.dll" looks for "camera.txt", and for "camera.pdf" only if
    // there is no text file.
    const QString base = module.section('.', 0, 0);
    QString notes = findModule(moduleFolder(DeviceDriver), base, ".txt");
    if (notes.isEmpty())
        notes = findModule(moduleFolder(DeviceDriver), base, ".pdf");
    if (!notes.isEmpty() && Questions::instance().openDocument(notes))
        return true;
    Questions::instance().warn("Warning",
                               "Could not open driver notes. " +
                                   (notes.isEmpty() ? "This driver has none: " + base + ".txt"
                                                    : "Your desktop has no program that shows " + notes));
    return false;
}

QString Application::configurationFilePath() {
    return directory(Config) + "/configuration.ini";
}

QString Application::logFilePath() {
    return directory(Log) + "/ostrel_log.txt";
}

} // namespace Ostrel
