#include "common/system/system.h"

#include "common/system/raise.h"

#include <QStandardPaths>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <thread>

#include <unistd.h>

namespace Common::System {
namespace {

Bastra::String standardFolder(QStandardPaths::StandardLocation location, const char* name,
                              std::source_location where = std::source_location::current()) {
    const std::string folder = QStandardPaths::writableLocation(location).toStdString();
    if (folder.empty())
        raise(text("Could not get the ", name, " folder. ", lastErrorText()), where);
    return folder;
}

} // namespace

std::int32_t processorCount() {
    return std::max(1, static_cast<std::int32_t>(std::thread::hardware_concurrency()));
}

std::uint64_t totalPhysicalMemory() {
    const long pages = ::sysconf(_SC_PHYS_PAGES), pageSize = ::sysconf(_SC_PAGESIZE);
    if (pages > 0 && pageSize > 0)
        return std::uint64_t(pages) * std::uint64_t(pageSize);
    report(Log::Error, "Could not get the amount of physical memory available for this machine.");
    return ~std::uint64_t(0);
}

bool createDirectory(const std::string& path) {
    const std::filesystem::path folder(path);
    if (!folder.is_absolute())
        return false;
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    return std::filesystem::is_directory(folder, error);
}

std::string directoryOf(const std::string& path) {
    auto end = path.rfind('\\');
    if (end == std::string::npos)
        end = path.rfind('/');
    return end == std::string::npos ? std::string() : path.substr(0, end);
}

Bastra::String programDataFolder() {
    return standardFolder(QStandardPaths::GenericDataLocation, "program data");
}

Bastra::String userFolder() {
    namespace fs = std::filesystem;
    const fs::path documents = standardFolder(QStandardPaths::DocumentsLocation, "user").c_str();
    const fs::path configuration =
        QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation).toStdString();
    const fs::path settings = "Ventrock/Ostrel/Config";
    // There is a link to each documents folder that has contained our settings. Look for the first one that
    // still does: a drive may be disconnected for a while, and a folder whose content was moved may only have
    // recordings.
    fs::path link = configuration / "Ventrock";
    std::error_code error;
    for (int number = 2; fs::is_symlink(link, error); ++number) {
        if (fs::exists(link / settings, error))
            return (fs::equivalent(link, documents, error) ? documents : fs::canonical(link)).string();
        link = configuration / ("Ventrock" + std::to_string(number));
    }
    if (fs::exists(documents / settings, error)) {
        fs::create_directories(configuration, error);
        // Relative, so that it also works in a copy of the home folder.
        fs::create_directory_symlink(fs::relative(documents, configuration, error), link, error);
    }
    return documents.string();
}

Bastra::String windowsErrorText(std::int32_t code) {
    if (const char* known = strerrordesc_np(code))
        return known;
    return text("Unknown Windows error code (", static_cast<std::uint32_t>(code), ").");
}

Bastra::String lastErrorText() {
    return windowsErrorText(errno);
}

} // namespace Common::System
