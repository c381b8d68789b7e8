#pragma once

#include <source_location>
#include <string>

namespace Ostrel {

/// Tells the user once that something can't be saved, and again only after it could be.
class SaveReport {
public:
    /// "The cameras"
    explicit SaveReport(std::string what) : m_what(std::move(what)) {}

    /// How the last attempt went.
    void note(bool isSaved, const std::string& path,
              std::source_location where = std::source_location::current());

private:
    const std::string m_what;
    bool m_hasFailed = false;
};

} // namespace Ostrel
