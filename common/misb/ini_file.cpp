/*
 * Reads settings into nested maps and writes them back as text. While reading, comment lines
 * accumulate until a section or parameter takes them, and a parameter goes to the latest section.
 * Invalid lines end the reading at once, while content that can't be kept only makes the result
 * false. Writing follows the order of the maps, so sections and parameters come out sorted by
 * name.
 */
#include "common/misb/ini_file.h"

#include <boost/algorithm/string/replace.hpp>
#include <boost/algorithm/string/trim.hpp>

#include <istream>
#include <sstream>

using boost::algorithm::trim_copy;
using boost::algorithm::trim_left_copy;

namespace {

constexpr const char* blanks = " \t\v\f\r";
constexpr const char* quotes = "\"'";

/// Returns the name in a section's line, or nothing if the line is invalid.
std::string sectionName(const std::string& line) {
    // The caller has found "[" at the start, so `header` isn't empty. "[ a ]" gives "a", and "[]"
    // gives nothing, which is invalid.
    const std::string header = trim_copy(line);
    return header.back() == ']' ? trim_copy(header.substr(1, header.size() - 2)) : "";
}

/// Removes the quotes around the value. Returns false if the closing quote is missing.
bool unquote(std::string& value, bool& isComplete) {
    if (value.empty() || value.find_first_of(quotes) != 0)
        return true;
    std::size_t end = value.find(value[0], 1);
    // A quote that follows a backslash doesn't end the value.
    while (end != value.npos && value[end - 1] == '\\')
        end = value.find(value[0], end + 1);
    if (end == value.npos)
        return false;
    // Text after the closing quote is dropped, as in `"a" b`, so the file is no longer completely
    // represented.
    isComplete = isComplete && end + 1 == value.size();
    value = value.substr(1, end - 1);
    return true;
}

std::string quoted(const std::string& value) {
    const std::size_t first = value.find_first_of(quotes);
    // Quotes are only needed where `read` would otherwise change the value: it trims outer blanks
    // and interprets a quote at the start.
    if (first != 0 && trim_copy(value) == value)
        return value;
    // Uses the kind of quote that doesn't come first in the value, so `"a"` is written as `'"a"'`
    // without a backslash.
    const std::string quote = first != value.npos && value[first] == '"' ? "'" : "\"";
    return quote + boost::algorithm::replace_all_copy(value, quote, "\\" + quote) + quote;
}

void writeComment(std::ostream& text, const std::string& comment) {
    std::istringstream lines(comment);
    for (std::string line; std::getline(lines, line);)
        text << "; " << line << '\n';
}

} // namespace

bool IniFile::read(std::istream& file) {
    bool isComplete = true;
    // Takes the parameters of repeated sections. Their lines are still checked, but the content is
    // discarded at the end.
    Section ofSameName;
    Section* section = nullptr;
    std::string comment;
    for (std::string line; std::getline(file, line);) {
        if (line.ends_with('\r'))
            line.pop_back();
        // An empty line doesn't separate a comment from the entry below it. A line that consists
        // of blanks isn't empty and is rejected further down.
        if (line.empty())
            continue;
        if (line[0] == ';') {
            comment += trim_left_copy(line.substr(1)) + '\n';
            continue;
        }
        if (line[0] == '[') {
            const std::string name = sectionName(line);
            if (name.empty())
                return false;
            // The comment is taken even if the name exists already. Otherwise, it would move to
            // the next entry.
            const auto [entry, isNew] = sections.try_emplace(name, Section{std::exchange(comment, {})});
            section = isNew ? &entry->second : &ofSameName;
            isComplete = isComplete && isNew;
            continue;
        }
        // In "name = 5", `nameEnd` is 4 and `equals` is 5. In "a b=1", the first character after
        // the blank is "b" instead of "=", so the line is invalid.
        const std::size_t nameEnd = line.find_first_of(std::string("=") + blanks, 1);
        const std::size_t equals = line.find_first_not_of(blanks, nameEnd);
        const bool isNamed = line[0] != '_' && line.find_first_of(blanks) != 0;
        if (!section || !isNamed || equals == line.npos || line[equals] != '=')
            return false;
        std::string value = trim_copy(line.substr(equals + 1));
        if (!unquote(value, isComplete))
            return false;
        const bool isNew =
            section->parameters
                .try_emplace(line.substr(0, nameEnd), Parameter{std::exchange(comment, {}), value})
                .second;
        isComplete = isComplete && isNew;
    }
    // A comment at the end of the file belongs to no entry and isn't stored, so it counts as
    // missing.
    return isComplete && comment.empty() && !file.bad();
}

std::string IniFile::text() const {
    std::ostringstream text;
    for (const auto& [name, section] : sections) {
        if (!name.empty()) {
            writeComment(text, section.comment);
            text << '[' << name << "]\n";
        }
        for (const auto& [parameterName, parameter] : section.parameters) {
            writeComment(text, parameter.comment);
            text << parameterName << '=' << quoted(parameter.value) << '\n';
        }
        text << '\n';
    }
    return text.str();
}
