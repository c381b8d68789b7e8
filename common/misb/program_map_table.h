#pragma once

#include "common/misb/packetized_elementary_stream.h"
#include "common/misb/table_section.h"

#include <map>

/// The streams of one program, and the table that tells receivers of them.
class ProgramMapTable {
public:
    explicit ProgramMapTable(int program) : m_program(program) {}

    int number() const { return 1000 + m_program; }
    /// Where the table goes; 0 until that is known.
    int pid() const { return m_pid; }
    void setPid(int pid) { m_pid = pid; }

    /// Also for a stream that begins anew.
    void addStream(int id, int streamType, int width, int height);
    bool hasStream(int id) const { return m_streams.contains(id); }
    bool hasPictures() const;
    /// Null when there is none.
    PacketizedElementaryStream* stream(int id);

    void send(DatagramSender& sender);

private:
    void build();

    const int m_program;
    int m_pid = 0;
    int m_clockPid = 0;
    std::map<int, PacketizedElementaryStream> m_streams;
    int m_version = 0; ///< counts the calls of `addStream`
    bool m_isOutdated = false;
    TableSection m_section;
};
