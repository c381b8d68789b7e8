#pragma once

#include <iosfwd>
#include <map>
#include <string>

/// The content of a settings file: "[section]" and "name=value" lines, each with the comment lines above it,
/// which begin with ";".
struct IniFile {
    struct Parameter {
        std::string comment, value;
    };
    struct Section {
        std::string comment{};
        std::map<std::string, Parameter> parameters{};
    };
    std::map<std::string, Section> sections;

    /// Reads the file up to the first invalid line. If there are two sections or parameters with the same
    /// name, uses the first one. Returns false if this object lacks anything that is in the file. In this
    /// case, don't overwrite the file, because this would be lost.
    bool read(std::istream& file);
    std::string text() const;
};
