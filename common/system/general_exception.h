#pragma once

#include "common/bastra/object.h"
#include "common/bastra/string.h"

#include <cstdint>

namespace Common {

/// The exception that the program and its modules throw. Use `raise` (raise.h) to throw it.
///
/// It isn't derived from `std::exception`. So code at the boundary of a thread, a slot or a module must catch
/// both types, best with `catch (...)` and `currentExceptionText`.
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
