#pragma once

#include "common/data/buffer.h"

#include <memory>
#include <variant>

namespace Common {

/// A small store of named values, in groups that may lie in each other. All that can go wrong
/// is raised, but a file that can't be read is an empty one.
class Settings {
public:
    enum Format : std::int32_t {
        IniFormat = 0,
        RegistryFormat = 1, ///< groups are folders below the program data folder; there are no values
    };
    using Value = std::variant<bool, BufferHandle, std::uint64_t, Bastra::String, std::int32_t, std::uint32_t,
                               std::int64_t>;

    /// The library's own file.
    static Bastra::String misbFile();

    Settings(const Bastra::String& path, std::int32_t format);
    /// Saves the groups that were asked for and weren't there.
    virtual ~Settings();

    void beginGroup(const Bastra::String& name);
    void endGroup();
    /// The fallback, which tells the type, stands for a value that isn't there.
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
