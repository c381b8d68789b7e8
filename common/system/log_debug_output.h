#pragma once

#include "common/system/log.h"

namespace Common {

/// Writes each record as a line to the standard error output.
class LogDebugOutput : public Log::Output {
public:
    explicit LogDebugOutput(bool timestamped);
    ~LogDebugOutput() override;

    void setName(const Bastra::String& logName) override;
    void write(const Log::Item& item) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Common
