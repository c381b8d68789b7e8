#pragma once

#include "common/misb/datagram_sender.h"

/// A table by which receivers find the streams. It is sent again and again; a new version tells
/// them that it has changed.
class TableSection {
public:
    void build(std::uint8_t tableId, int number, int version, const Common::ByteArray& content);
    void send(int pid, DatagramSender& sender);

    /// The longest content that a section has room for.
    static constexpr std::size_t maxContentSize = 1021 - 9;

private:
    Common::ByteArray m_section;
    std::uint8_t m_continuity = 0;
};
