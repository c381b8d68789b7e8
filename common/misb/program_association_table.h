#pragma once

#include "common/misb/program_map_table.h"

#include <chrono>

/// Puts several streams into one transport stream. While pictures or metadata go out, the tables
/// by which receivers find them go along, ten times a second, and before the first of each stream.
class ProgramAssociationTable {
public:
    explicit ProgramAssociationTable(DatagramSender& sender) : m_sender(sender) {}

    /// Also for a stream that begins anew. Its id is its PID, so between `associationPid` and `nullPid`.
    void addProgramStream(int id, int streamType, int width, int height);

    /// The bytes that were sent; 0 for an unknown stream, or a payload that is too large.
    int sendAccessUnit(int id, bool colour, const void* data, int size, bool randomAccess,
                       std::uint64_t timestamp);

    void enablePsi() { m_psiEnabled = m_isPsiDue = true; }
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
    bool m_psiEnabled = false, m_isPsiDue = false;
    std::chrono::steady_clock::time_point m_psiSent;
};
