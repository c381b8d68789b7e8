#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace Common {

/// A small settings file with "[section]" and "key=value" lines, for settings that modules read and people
/// may edit. Names are found regardless of their case, and writing a value keeps all other lines as they are.
///
/// An object reads the file when the first value is requested, and again after it has written one. To see
/// what others have changed since, create a new object. Only one thread at a time may use an object.
class ProfileFile {
public:
    /// If `name` has no folder, the file is in the user's Config folder.
    explicit ProfileFile(const std::string& name);
    const std::string& path() const { return m_path; }

    std::string readText(const std::string& section, const std::string& key,
                         const std::string& fallback) const;
    /// Also returns `fallback` for text that doesn't begin with a number.
    std::int32_t readInt(const std::string& section, const std::string& key, std::int32_t fallback) const;
    /// Creates the file and its folder if they don't exist. Returns false if `value` has several lines or if
    /// the file can't be written. In this case, the file doesn't change, unless its folder is read-only.
    bool writeText(const std::string& section, const std::string& key, const std::string& value) const;

    // A block is stored as hexadecimal digits. After its bytes, there is another one with their sum.

    /// Returns false and leaves `block` unchanged if there is no valid block of this size.
    bool readBlock(const std::string& section, const std::string& key, void* block, std::size_t size) const;
    bool writeBlock(const std::string& section, const std::string& key, const void* block,
                    std::size_t size) const;

private:
    struct Entry {
        std::string section, key, value;
    };

    const std::vector<Entry>& entries() const;

    std::string m_path;
    mutable std::optional<std::vector<Entry>> m_entries;
};

} // namespace Common
