#pragma once

#include "common/system/log.h"

#include <string>

namespace Common {

/// One line a record in a text file, which is copied aside and started afresh when it
/// outgrows its cap. A thread of its own writes: the drive may be gone, and who logs is waited for.
class LogFile : public Log::Output {
public:
    /// Opens nothing when the path isn't absolute or its folder can't be made.
    /// A cap of 0 bytes means none.
    LogFile(const std::string& path, std::int32_t sizeCap, bool includeSource, bool archive);
    ~LogFile() override;

    void setName(const Bastra::String& logName) override;
    void write(const Log::Item& item) override;

private:
    struct Impl;
    std::shared_ptr<Impl> m_impl;
};

} // namespace Common
