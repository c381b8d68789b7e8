#include "application/engine/hosting/module_library.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>

#include <dlfcn.h>
#include <elf.h>

#include <algorithm>
#include <cstring>
#include <vector>

/// Identifies the version of the headers that the program and its modules share.
extern "C" const char* qvInterfaceStamp();

namespace Ostrel {

namespace {

QString stem(const QString& name) {
    for (const QLatin1String suffix : {QLatin1String(".dll"), QLatin1String(".so")})
        if (name.endsWith(suffix, Qt::CaseInsensitive))
            return name.chopped(suffix.size());
    return name;
}

/// Returns true if the file ends before a part that the loader would map into memory, because accessing that
/// part would crash the process. The loader itself detects all other errors.
bool isCutOff(const QString& path) {
    QFile file(path);
    Elf64_Ehdr header;
    if (!file.open(QIODevice::ReadOnly) ||
        file.read(reinterpret_cast<char*>(&header), sizeof header) != sizeof header ||
        std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0 || header.e_ident[EI_CLASS] != ELFCLASS64 ||
        header.e_phentsize != sizeof(Elf64_Phdr))
        return false;

    const auto fileSize = static_cast<std::uint64_t>(file.size());
    std::vector<Elf64_Phdr> segments(header.e_phnum);
    const auto tableSize = static_cast<qint64>(segments.size() * sizeof(Elf64_Phdr));
    if (header.e_phoff > fileSize || !file.seek(static_cast<qint64>(header.e_phoff)) ||
        file.read(reinterpret_cast<char*>(segments.data()), tableSize) != tableSize)
        return true;
    for (const Elf64_Phdr& segment : segments)
        if (segment.p_offset > fileSize || segment.p_filesz > fileSize - segment.p_offset)
            return true;
    return false;
}

} // namespace

bool isModuleName(const QString& name) {
    return !stem(name).isEmpty() && !name.contains('/') && !name.contains('\\') && !name.contains("..") &&
           !name.contains(QChar::Null);
}

QString findModule(const QString& folder, const QString& name, const QString& suffix) {
    if (folder.isEmpty() || !isModuleName(name))
        return {};
    const QString wanted = stem(name) + suffix;
    const QFileInfo exact(folder + '/' + wanted);
    if (exact.isFile())
        return exact.filePath();
    for (const QFileInfo& file : modulesIn(folder, suffix))
        if (file.fileName().compare(wanted, Qt::CaseInsensitive) == 0)
            return file.filePath();
    return {};
}

QString storedModuleName(const QString& file) {
    return stem(QFileInfo(file).fileName()) + ".dll";
}

QFileInfoList modulesIn(const QString& folder, const QString& suffix) {
    if (folder.isEmpty())
        return {};
    QFileInfoList files = QDir(folder).entryInfoList({'*' + suffix}, QDir::Files, QDir::Name);
    std::stable_sort(files.begin(), files.end(), [](const QFileInfo& left, const QFileInfo& right) {
        return left.fileName().compare(right.fileName(), Qt::CaseInsensitive) < 0;
    });
    return files;
}

bool ModuleLibrary::load(const QString& path) {
    m_handle = nullptr;
    const QFileInfo file(path);
    if (!file.isFile()) {
        m_errorString = path + ": no such file";
    } else if (isCutOff(path)) {
        m_errorString = path + ": the file is incomplete";
    } else {
        m_handle = dlopen(QFile::encodeName(file.absoluteFilePath()).constData(), RTLD_NOW | RTLD_LOCAL);
        m_errorString = m_handle ? QString() : QString::fromLocal8Bit(dlerror());
        // A module that was built with other headers may use a different memory layout for frames and
        // settings. Modules without a stamp are safe, because they export only plain functions.
        const auto stamp = resolve<const char* (*)()>("qvInterfaceStamp");
        if (stamp && std::strcmp(stamp(), qvInterfaceStamp()) != 0) {
            m_handle = nullptr;
            m_errorString = path + ": the module was built for another version of " +
                            QCoreApplication::applicationName() + ", build it anew";
        }
    }
    return m_handle;
}

void* ModuleLibrary::symbol(const char* name) const {
    return m_handle ? dlsym(m_handle, name) : nullptr;
}

} // namespace Ostrel
