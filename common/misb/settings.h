#pragma once

#include "common/data/buffer.h"

#include <memory>
#include <variant>

namespace Common {

/// A small store of named values in nested groups. Errors are thrown as exceptions, but a file that can't be
/// read counts as an empty one, and a file that can't be written stays as it is.
class Settings {
public:
    enum Format : std::int32_t {
        IniFormat = 0,
        RegistryFormat = 1, ///< groups are folders below the program data folder; there are no values
    };
    using Value = std::variant<bool, BufferHandle, std::uint64_t, Bastra::String, std::int32_t, std::uint32_t,
                               std::int64_t>;

    /// Returns the path of the library's own settings file.
    static Bastra::String misbFile();

    Settings(const Bastra::String& path, std::int32_t format);
    /// Saves the groups whose values were requested and that didn't exist yet.
    virtual ~Settings();

    void beginGroup(const Bastra::String& name);
    void endGroup();
    /// Returns the value, or `fallback` if there is none. The value has the same type as `fallback`.
    Value value(const Bastra::String& key, const Value& fallback);
    template <typename T>
    T value(const Bastra::String& key, const T& fallback) {
        return std::get<T>(value(key, Value(fallback)));
    }

private:
    struct Backend;
    struct ImplIni;
    struct ImplRegistry;
    std::unique_ptr<Backend> m_backend;
};

} // namespace Common
