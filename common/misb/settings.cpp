/*
 * Reads typed settings through one of two backends, which `Settings` chooses by format and then
 * forwards each call to. Both keep a stack of group names, joined with slashes to form the current
 * path. For an INI file, this path is the name of a section, and the content is shared between
 * objects and written back when one of them is destroyed. For the registry format, the path is a
 * folder that is created on entering the group, and values can't be read.
 */
#include "common/misb/settings.h"

#include "common/misb/ini_file.h"
#include "common/system/file.h"
#include "common/system/raise.h"
#include "common/system/system.h"

#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/join.hpp>
#include <boost/algorithm/string/split.hpp>
#include <boost/lexical_cast.hpp>

#include <filesystem>
#include <fstream>
#include <mutex>
#include <stdexcept>
#include <system_error>

namespace Common {

struct Settings::Backend {
    virtual ~Backend() = default;
    virtual void beginGroup(const std::string& name) { m_groups.push_back(name); }
    virtual Value value(const std::string& key, const Value& fallback) = 0;
    void endGroup() {
        // Surplus calls are ignored when no group is open.
        if (!m_groups.empty())
            m_groups.pop_back();
    }

protected:
    std::string path() const { return boost::algorithm::join(m_groups, "/"); }

private:
    std::vector<std::string> m_groups;
};

// ------------------------------------------------------------------ in a file

namespace {

/// The content of a file. All `Settings` objects with the same path share it.
struct SharedFile {
    IniFile content;
    // If false, the file is never written, because that would lose the part that couldn't be read.
    bool isComplete = true;
    std::string savedText; ///< `content.text()` when the file was last read or written
};

std::mutex filesMutex; ///< protects all files and their content
// Weak pointers let the content go with its last user, so the next `Settings` object reads the
// file again. The key is the path as spelled: two spellings of one path don't share content.
std::map<std::string, std::weak_ptr<SharedFile>> files;

// Only the type held by `type` matters, not its value. For a bool, any text but "true" in upper or
// lower case means false, even "1". Numbers must fill the whole text and fit the type: "12 ms"
// throws `bad_lexical_cast`.
Settings::Value converted(const std::string& text, const Settings::Value& type) {
    if (std::holds_alternative<bool>(type))
        return boost::algorithm::to_lower_copy(text) == "true";
    if (std::holds_alternative<Bastra::String>(type))
        return Bastra::String(text);
    if (std::holds_alternative<std::int32_t>(type))
        return boost::lexical_cast<std::int32_t>(text);
    if (std::holds_alternative<std::uint32_t>(type))
        return boost::lexical_cast<std::uint32_t>(text);
    if (std::holds_alternative<std::uint64_t>(type))
        return boost::lexical_cast<std::uint64_t>(text);
    raise("Value type is not supported for this operation.");
}

} // namespace

struct Settings::ImplIni : Backend {
    explicit ImplIni(const std::string& path) : m_path(path) {
        // Held while reading, so that a second object with this path can't see half-read content.
        const std::lock_guard lock(filesMutex);
        std::weak_ptr<SharedFile>& shared = files[path];
        m_file = shared.lock();
        if (m_file)
            return;
        shared = m_file = std::make_shared<SharedFile>();
        std::ifstream file(path);
        m_file->isComplete = m_file->content.read(file);
        m_file->savedText = m_file->content.text();
    }
    ~ImplIni() override {
        const std::lock_guard lock(filesMutex);
        const std::string text = m_file->content.text();
        // Receives errors from `exists`, which would otherwise throw and end the program, since
        // this is a destructor. An error counts as a missing folder.
        std::error_code isUnknown;
        const bool hasFolder =
            std::filesystem::exists(std::filesystem::path(m_path).parent_path(), isUnknown);
        if (!m_file->isComplete || text == m_file->savedText || !hasFolder)
            return;
        // If writing fails, `savedText` stays old, so the next object to be destroyed that shares
        // the content tries again.
        if (File::replaceContent(m_path, text.data(), text.size()).empty())
            m_file->savedText = text;
    }

    Value value(const std::string& key, const Value& fallback) override {
        if (key.find(' ') != key.npos)
            raise("Settings key names must not contain spaces (key name used is \"" + key + "\")");
        const std::lock_guard lock(filesMutex);
        const auto& parameters = m_file->content.sections[path()].parameters;
        const auto found = parameters.find(key);
        // Only a missing key gives the fallback. A number that can't be parsed throws instead, so
        // that a typing error in the file doesn't go unnoticed.
        if (found == parameters.end())
            return fallback;
        try {
            return converted(found->second.value, fallback);
        } catch (const boost::bad_lexical_cast&) {
            // Other programs use this library, and only know the standard exceptions.
            throw std::runtime_error(text("\"", m_path, "\" has \"", found->second.value, "\" for \"", key,
                                          "\" in [", path(), "], where a number belongs."));
        }
    }

private:
    const std::string m_path;
    std::shared_ptr<SharedFile> m_file;
};

// ------------------------------------------------------------------ in folders

struct Settings::ImplRegistry : Backend {
    explicit ImplRegistry(const std::string& path) {
        std::vector<std::string> keys;
        boost::algorithm::split(keys, path, boost::algorithm::is_any_of("\\/"));
        // Leading, doubled and trailing separators leave empty parts: "/A//B/" becomes just "A"
        // and "B".
        std::erase(keys, "");
        if (keys.empty())
            raise("Invalid registry path specified.");
        // Creates one folder level per call, so an error names the part that failed. These parts
        // are groups like any other, so a surplus `endGroup` leaves the path given here.
        for (const std::string& key : keys)
            beginGroup(key);
    }

    void beginGroup(const std::string& name) override {
        // The name must be added first, because `path()` has to include it. If the folder can't be
        // created, it is removed again, and the previous group stays current.
        Backend::beginGroup(name);
        std::error_code error;
        std::filesystem::create_directories(text(System::programDataFolder(), "/", path()), error);
        if (!error)
            return;
        endGroup();
        raise(text("Could not open registry key \"", name, "\". ", System::windowsErrorText(error.value())));
    }
    Value value(const std::string&, const Value&) override {
        raise("Method not supported for registry settings");
    }
};

// ------------------------------------------------------------------ either

Bastra::String Settings::misbFile() {
    return text(System::programDataFolder(), "/Ventrock/MISB/misb.ini");
}

Settings::Settings(const Bastra::String& path, std::int32_t format) {
    if (format == IniFormat)
        m_backend = std::make_unique<ImplIni>(path.c_str());
    else if (format == RegistryFormat)
        m_backend = std::make_unique<ImplRegistry>(path.c_str());
    else
        raise("Unsupported settings format.");
}

// Defined here because deleting the backend requires its complete type.
Settings::~Settings() = default;

void Settings::beginGroup(const Bastra::String& name) {
    m_backend->beginGroup(name.c_str());
}

void Settings::endGroup() {
    m_backend->endGroup();
}

Settings::Value Settings::value(const Bastra::String& key, const Value& fallback) {
    return m_backend->value(key.c_str(), fallback);
}

} // namespace Common
