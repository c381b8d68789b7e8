/*
 * Searches an H.264 stream for the first unit of a type by going from start code to start code.
 */
#include "common/misb/nal_units.h"

#include <string_view>

using namespace std::literals;

std::string nalUnit(const std::uint8_t* data, std::size_t size, NalUnitType type) {
    constexpr auto startCode = "\0\0\1"sv;
    const std::string_view all(reinterpret_cast<const char*>(data), size);
    for (std::size_t at = all.find(startCode); at != all.npos; at = all.find(startCode, at + 3)) {
        if (at + 3 == all.size() || (all[at + 3] & 0x1F) != type)
            continue;
        std::string_view unit = all.substr(at, all.find(startCode, at + 3) - at);
        // The next start code may have an additional zero at the beginning.
        unit = unit.substr(0, unit.find_last_not_of('\0') + 1);
        // The extra zero makes it a start code of four bytes, 00 00 00 01.
        return "\0"s.append(unit);
    }
    return {};
}
