#pragma once

#include "common/misb/program_map_table.h"

#include <chrono>
#include <optional>

/// Combines several streams into one transport stream. While pictures or metadata are being sent, it also
/// sends the tables that receivers need to find them, ten times per second.
class ProgramAssociationTable {
public:
    explicit ProgramAssociationTable(DatagramSender& sender) : m_sender(sender) {}

    /// Adds a stream, or changes it if it starts again. Its ID is its PID, so it must be between
    /// `associationPid` and `nullPid`.
    void addProgramStream(int id, int streamType, int width, int height);

    /// Returns the number of bytes sent, or 0 if the stream is unknown or the payload is too large.
    int sendAccessUnit(int id, bool colour, const void* data, int size, bool randomAccess,
                       std::uint64_t timestamp);

    void enablePsi();
    void disablePsi() { m_psiEnabled = false; }

private:
    bool isFree(int pid) const;
    int freePid(int program) const;
    void build();
    void sendPsi();

    DatagramSender& m_sender;
    std::map<int, ProgramMapTable> m_programs;
    TableSection m_section;
    bool m_isOutdated = false;
    int m_nextVersion = 0;
    bool m_psiEnabled = false;
    /// When the tables were last sent. If this is empty, they are sent with the next packet.
    std::optional<std::chrono::steady_clock::time_point> m_psiSent;
};
