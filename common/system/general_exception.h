#pragma once

#include "common/bastra/object.h"
#include "common/bastra/string.h"

#include <cstdint>
#include <memory>

namespace Common {

/// The one exception of the system's own code. Not a `std::exception`: whoever guards a
/// thread, a slot or a module's border catches both. Thrown through `raise` (raise.h).
class GeneralException : public Bastra::Object {
public:
    GeneralException(const Bastra::String& message, const char* file, std::int32_t line);
    GeneralException(const GeneralException& other);
    GeneralException& operator=(const GeneralException&) = delete;
    ~GeneralException() override;

    const char* message() const;
    Bastra::String file() const;
    std::int32_t line() const;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Common
