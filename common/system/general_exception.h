#pragma once

#include "common/bastra/object.h"
#include "common/bastra/string.h"

#include <cstdint>

namespace Common {

/// The one exception of the system's own code. Not a `std::exception`: whoever guards a
/// thread, a slot or a module's border catches both. Thrown through `raise` (raise.h).
class GeneralException : public Bastra::Object {
public:
    GeneralException(const Bastra::String& message, const char* file, std::int32_t line)
        : m_message(message), m_file(file), m_line(line) {}

    /// Valid while the exception lives.
    const char* message() const { return m_message.c_str(); }
    Bastra::String file() const { return m_file; }
    std::int32_t line() const { return m_line; }

private:
    Bastra::String m_message;
    Bastra::String m_file;
    std::int32_t m_line;
};

} // namespace Common
