#pragma once

#include <QFileInfoList>
#include <QString>

// Settings, device descriptions and recordings store the names of modules as "ccdata.dll". Only this header
// turns these names into files such as "ccdata.so", lists the modules in a folder, and loads them.

namespace Ostrel {

/// Returns the path of the module that is stored as `name`, or an empty string if there is none. The name may
/// lack its suffix. An exact match is preferred over one that differs in case. With another `suffix`, such as
/// ".inf", returns the path of a file that accompanies the module.
QString findModule(const QString& folder, const QString& name, const QString& suffix = ".so");
/// Whether the name is a plain file name, the only kind that finds anything.
bool isModuleName(const QString& name);
/// The other way: the name to store for a module's file.
QString storedModuleName(const QString& file);
/// The module files in a folder, by name and ignoring case.
QFileInfoList modulesIn(const QString& folder, const QString& suffix = ".so");

/// What a module's function writes into its buffer of 256 characters.
template <typename Write>
QString moduleText(Write write) {
    char16_t text[256]{};
    write(text);
    text[255] = 0;
    return QString::fromUtf16(text);
}

/// A loaded module. It stays in the process for good, whatever becomes of this object.
class ModuleLibrary {
public:
    /// False when the file can't be loaded; `errorString` tells why.
    bool load(const QString& path);
    const QString& errorString() const { return m_errorString; }

    /// The function that the module exports under this name, or null.
    template <typename Function>
    Function resolve(const char* name) const {
        return reinterpret_cast<Function>(symbol(name));
    }
    /// The same, into a pointer of the function's type; false when there is none.
    template <typename Function>
    bool resolve(const char* name, Function& function) const {
        return (function = resolve<Function>(name));
    }

private:
    void* symbol(const char* name) const;

    void* m_handle = nullptr;
    QString m_errorString;
};

} // namespace Ostrel
