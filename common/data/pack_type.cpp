/*
 * Translates pack types to texts and back through one table, so both directions agree.
 */
#include "common/data/pack_type.h"

#include "common/system/raise.h"

#include <array>
#include <string_view>

namespace Common {
namespace {

// The position is the number of the `PackType`, so the order must match the enum.
constexpr std::array<const char*, 6> names{
    "None",          "Bitwise - LSB",           "24-bit RGB to 32-bit RGB", "Two pixels per DWORD",
    "Bitwise - MSB", "10-bit pixel to 12-bits",
};

} // namespace

Bastra::String packTypeToString(PackType type) {
    const auto index = static_cast<std::uint32_t>(type);
    // The enum can hold a number without a name; 6 would already read past the table.
    if (index >= names.size())
        raise(text("Unsupported pack type \"", static_cast<std::int32_t>(index), "\"."));
    return names[index];
}

Bastra::List<Bastra::String> packTypeNames(PackType type) {
    Bastra::List<Bastra::String> list;
    list.push_back(packTypeToString(type));
    return list;
}

PackType packTypeFromString(const char* name) {
    // The whole text must match, including case. Null matches nothing.
    for (std::uint32_t index = 0; index < names.size(); ++index)
        if (name && std::string_view(names[index]) == name)
            return static_cast<PackType>(index);
    raise(text("Can't determine pack type for string \"", name ? name : "", "\"."));
}

} // namespace Common
