/*
 * Parses the event ID by which `NodeMap::deliverEvent` finds the ports that a message is for.
 */
#include "supplementary/devicedrivers/genapi/node_map/port_node.h"

#include <charconv>

namespace GenApi {

std::optional<std::uint64_t> PortNode::eventId() const {
    // The ID is always hexadecimal, usually without "0x".
    const std::string text = textOf(Element::EventID);
    const char* const begin = text.data() + (text.starts_with("0x") || text.starts_with("0X") ? 2 : 0);
    const char* const end = text.data() + text.size();
    std::uint64_t id = 0;
    const auto [rest, error] = std::from_chars(begin, end, id, 16);
    // Empty text, trailing characters and numbers over 64 bits all count as no ID.
    return rest == end && error == std::errc() ? std::optional(id) : std::nullopt;
}

} // namespace GenApi
