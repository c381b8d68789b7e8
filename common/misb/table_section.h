#pragma once

#include "common/misb/datagram_sender.h"

/// A table that receivers need to find the streams. It is sent repeatedly. A new version number shows
/// receivers that it has changed.
class TableSection {
public:
    void build(std::uint8_t tableId, int number, int version, const Common::ByteArray& content);
    void send(int pid, DatagramSender& sender);

    /// Maximum size of the content of a section.
    static constexpr std::size_t maxContentSize = 1021 - 9;

private:
    Common::ByteArray m_section;
    std::uint8_t m_continuity = 0;
};
