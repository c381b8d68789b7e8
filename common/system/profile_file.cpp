#include "common/system/profile_file.h"

#include "common/system/file.h"
#include "common/system/raise.h"
#include "common/system/system.h"

#include <QByteArray>

#include <boost/algorithm/string/predicate.hpp>
#include <boost/algorithm/string/trim.hpp>

#include <charconv>
#include <cstring>
#include <fstream>
#include <numeric>
#include <vector>

namespace Common {
namespace {

using Lines = std::vector<std::string>;

Lines readLines(const std::string& path) {
    Lines lines;
    std::ifstream file(path, std::ios::binary);
    for (std::string line; std::getline(file, line);)
        lines.push_back(line);
    return lines;
}

std::string trimmed(const std::string& text) {
    return boost::algorithm::trim_copy(text);
}

bool matches(const std::string& name, const std::string& wanted) {
    return boost::algorithm::iequals(trimmed(name), wanted);
}

/// The line of a key, or the line where it would have to be inserted.
struct KeyPosition {
    bool sectionFound = false;
    bool keyFound = false;
    std::size_t line = 0;
};

KeyPosition find(const Lines& lines, const std::string& section, const std::string& key) {
    KeyPosition keyPosition{.line = lines.size()};
    for (std::size_t i = 0; i < lines.size(); ++i) {
        const std::string line = trimmed(lines[i]);
        if (line.starts_with('[')) {
            if (keyPosition.sectionFound)
                break;
            keyPosition.sectionFound = matches(line.substr(1, line.find(']') - 1), section);
        } else if (keyPosition.sectionFound && !line.starts_with(';') &&
                   matches(line.substr(0, line.find('=')), key)) {
            return {.sectionFound = true, .keyFound = true, .line = i};
        }
        if (keyPosition.sectionFound && !line.empty())
            keyPosition.line = i + 1;
    }
    return keyPosition;
}

bool isQuoted(const std::string& value) {
    return value.size() >= 2 && value.front() == value.back() &&
           (value.front() == '"' || value.front() == '\'');
}

char sumOf(const QByteArray& bytes) {
    return static_cast<char>(std::accumulate(bytes.begin(), bytes.end(), 0));
}

} // namespace

ProfileFile::ProfileFile(const std::string& name)
    : m_path(name.find('/') == std::string::npos
                 ? text(System::userFolder(), "/Ventrock/Ostrel/Config/", name)
                 : name) {}

const std::vector<ProfileFile::Entry>& ProfileFile::entries() const {
    if (m_entries)
        return *m_entries;
    m_entries.emplace();
    std::string section;
    for (const std::string& each : readLines(m_path)) {
        const std::string line = trimmed(each);
        const auto equals = line.find('=');
        if (line.starts_with('['))
            section = trimmed(line.substr(1, line.find(']') - 1));
        else if (!line.starts_with(';') && equals != std::string::npos)
            m_entries->push_back(
                {section, trimmed(line.substr(0, equals)), trimmed(line.substr(equals + 1))});
    }
    return *m_entries;
}

std::string ProfileFile::readText(const std::string& section, const std::string& key,
                                  const std::string& fallback) const {
    for (const Entry& entry : entries()) {
        if (boost::algorithm::iequals(entry.section, section) && boost::algorithm::iequals(entry.key, key))
            return isQuoted(entry.value) ? entry.value.substr(1, entry.value.size() - 2) : entry.value;
    }
    return fallback;
}

std::int32_t ProfileFile::readInt(const std::string& section, const std::string& key,
                                  std::int32_t fallback) const {
    const std::string value = readText(section, key, "");
    std::int32_t number = fallback;
    std::from_chars(value.data(), value.data() + value.size(), number);
    return number;
}

bool ProfileFile::writeText(const std::string& section, const std::string& key,
                            const std::string& value) const {
    if (value.find_first_of("\r\n") != std::string::npos)
        return false;
    // Quotes preserve characters that would be removed when reading the value.
    const bool quote = isQuoted(value) || trimmed(value) != value;
    const std::string line = key + "=" + (quote ? '"' + value + '"' : value);

    m_entries.reset();
    Lines lines = readLines(m_path);
    const KeyPosition keyPosition = find(lines, section, key);
    if (keyPosition.keyFound) {
        lines[keyPosition.line] = line;
    } else {
        const auto position = lines.begin() + static_cast<std::ptrdiff_t>(keyPosition.line);
        if (keyPosition.sectionFound)
            lines.insert(position, line);
        else
            lines.insert(position, {"[" + section + "]", line});
    }

    std::string content;
    for (const std::string& each : lines)
        content += each + '\n';
    return File::replaceContent(m_path, content.data(), content.size()).empty();
}

bool ProfileFile::readBlock(const std::string& section, const std::string& key, void* block,
                            std::size_t size) const {
    const QByteArray digits = QByteArray::fromStdString(readText(section, key, ""));
    QByteArray bytes = QByteArray::fromHex(digits);
    // `fromHex` ignores all other characters, so check the length.
    if (bytes.size() * 2 != digits.size() || std::size_t(bytes.size()) != size + 1)
        return false;
    const char sum = bytes.back();
    bytes.chop(1);
    if (sum != sumOf(bytes))
        return false;
    std::memcpy(block, bytes.constData(), size);
    return true;
}

bool ProfileFile::writeBlock(const std::string& section, const std::string& key, const void* block,
                             std::size_t size) const {
    QByteArray bytes(static_cast<const char*>(block), static_cast<int>(size));
    bytes.append(sumOf(bytes));
    return writeText(section, key, bytes.toHex().toUpper().toStdString());
}

} // namespace Common
