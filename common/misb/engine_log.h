#pragma once

#include "common/system/raise.h"

#include <string>
#include <utility>

/// Writes the messages of an engine to the log if this is enabled, for example "QVMISB ENC3: text".
class EngineLog {
public:
    EngineLog(std::string name, bool enabled) : m_name(std::move(name)), m_enabled(enabled) {}

    void operator()(const std::string& text,
                    std::source_location where = std::source_location::current()) const {
        if (m_enabled)
            Common::report(Common::Log::Information, m_name + ": " + text, where);
    }

private:
    const std::string m_name;
    const bool m_enabled;
};
