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
/// Returns true if `name` is a plain file name. `findModule` doesn't find anything else.
bool isModuleName(const QString& name);
/// Returns the name under which settings store this module file.
QString storedModuleName(const QString& file);
/// Returns the module files in a folder, sorted by name regardless of case.
QFileInfoList modulesIn(const QString& folder, const QString& suffix = ".so");

/// Returns the string that a module's function writes to a buffer of 256 characters.
template <typename Write>
QString moduleText(Write write) {
    char16_t text[256]{};
    write(text);
    text[255] = 0;
    return QString::fromUtf16(text);
}

/// Loads a module and finds its functions. The module stays loaded until the process ends, even if this
/// object is destroyed.
class ModuleLibrary {
public:
    /// Returns false if the file can't be loaded. `errorString` then returns the reason.
    bool load(const QString& path);
    const QString& errorString() const { return m_errorString; }

    /// Returns the function that the module exports under this name, or null.
    template <typename Function>
    Function resolve(const char* name) const {
        return reinterpret_cast<Function>(symbol(name));
    }
    /// Sets `function` to the exported function. Returns false if there is none.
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
