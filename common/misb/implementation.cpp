/*
 * Translates an implementation number into a text, a kind and an adapter. One table, indexed by
 * the low bits of the number, serves all three functions, while the bits above the lowest byte
 * only affect the text.
 */
#include "common/misb/implementation.h"

#include <iterator>
#include <sstream>

namespace {

// The position of an entry is its type number, so entries can't be reordered: 5 has to be
// "Hardware2" with adapter 2.
constexpr struct {
    const char* text;
    int kind, adapter;
} implementations[] = {
    {"Auto", 2, 0},      {"Software", 0, 0},  {"Hardware", 1, 1},  {"Any", 2, 0},     {"Hardware Any", 2, 0},
    {"Hardware2", 1, 2}, {"Hardware3", 1, 3}, {"Hardware4", 1, 4}, {"Runtime", 2, 0},
};

std::string accelerationText(int implementation) {
    switch (implementation & ~0xFF) {
    case 0x100:
        return "Any";
    case 0x200:
        return "D3D9";
    case 0x300:
        return "D3D11";
    case VaapiAcceleration:
        return "VAAPI";
    case 0x8000:
        return "Audio";
    default:
        return {};
    }
}

} // namespace

std::string implementationText(int implementation) {
    const unsigned known = implementation & 0xFF;
    const std::string kind = known < std::size(implementations) ? implementations[known].text : "";
    const std::string acceleration = accelerationText(implementation);
    // 0x402 gives "Hardware VAAPI". For -1, the number of a session that isn't open, neither part
    // is known, and the text is "0xffffffff".
    if (kind.empty() && acceleration.empty()) {
        std::ostringstream number;
        number << "0x" << std::hex << implementation;
        return number.str();
    }
    return kind + (kind.empty() || acceleration.empty() ? "" : " ") + acceleration;
}

int implementationKind(int implementation) {
    // -1 becomes 15 here, which is beyond the table, so its kind is 2.
    const unsigned known = implementation & 0xF;
    return known < std::size(implementations) ? implementations[known].kind : 2;
}

int hardwareAdapter(int implementation) {
    const unsigned known = implementation & 0xF;
    return known < std::size(implementations) ? implementations[known].adapter : 0;
}
