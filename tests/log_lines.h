#pragma once

#include "common/system/log.h"

#include <boost/make_shared.hpp>

#include <mutex>
#include <string>
#include <utility>
#include <vector>

/// Collects what the program logs while this object exists, in the form "WRN text".
class LogLines {
public:
    LogLines() {
        const auto log = boost::make_shared<Common::Log>("test");
        log->setListener([this](const Common::Log::Item& item) {
            const std::lock_guard lock(m_mutex);
            m_lines.push_back(std::string(Common::Log::levelName(item.level).c_str()) + " " +
                              item.message.c_str());
        });
        Common::Log::setInstance(log);
    }
    LogLines(const LogLines&) = delete;
    ~LogLines() { Common::Log::setInstance({}); }

    /// Returns the lines since the last call.
    std::vector<std::string> take() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_lines, {});
    }

private:
    std::mutex m_mutex;
    std::vector<std::string> m_lines;
};
