#pragma once

#include <iosfwd>
#include <map>
#include <string>

/// What a settings file says: "[section]" and "name=value" lines, each with the lines of ";" above it.
struct IniFile {
    struct Parameter {
        std::string comment, value;
    };
    struct Section {
        std::string comment{};
        std::map<std::string, Parameter> parameters{};
    };
    std::map<std::string, Section> sections;

    /// Reads up to the first line that is wrong. False when anything of the file is missing here:
    /// then it must not be written anew. Of two sections or parameters of one name, the first counts.
    bool read(std::istream& file);
    std::string text() const;
};
