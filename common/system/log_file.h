#pragma once

#include "common/system/log.h"

#include <string>

namespace Common {

/// Writes each record as a line to a text file. If the file becomes too large, copies its content to another
/// file and empties it. A separate thread does the writing, because the drive may be unresponsive, and other
/// threads may be waiting for the one that is logging.
class LogFile : public Log::Output {
public:
    /// Doesn't open a file if `path` isn't absolute or if its folder can't be created. `sizeCap` is the
    /// maximum size in bytes, or 0 for no limit.
    LogFile(const std::string& path, std::int32_t sizeCap, bool includeSource, bool archive);
    ~LogFile() override;

    void setName(const Bastra::String& logName) override;
    void write(const Log::Item& item) override;

private:
    struct Impl;
    std::shared_ptr<Impl> m_impl;
};

} // namespace Common
