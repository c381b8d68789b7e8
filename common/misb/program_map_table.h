#pragma once

#include "common/misb/packetized_elementary_stream.h"
#include "common/misb/table_section.h"

#include <map>

/// The streams of a program, and the table that describes them to receivers.
class ProgramMapTable {
public:
    explicit ProgramMapTable(int program) : m_program(program) {}

    int number() const { return 1000 + m_program; }
    /// PID of the table, or 0 if it hasn't been chosen yet.
    int pid() const { return m_pid; }
    void setPid(int pid) { m_pid = pid; }

    /// Adds a stream, or changes it if it starts again.
    void addStream(int id, int streamType, int width, int height);
    bool hasStream(int id) const { return m_streams.contains(id); }
    bool hasPictures() const;
    /// Returns null if there is no stream with this ID.
    PacketizedElementaryStream* stream(int id);

    void send(DatagramSender& sender);

private:
    void build();

    const int m_program;
    int m_pid = 0;
    int m_clockPid = 0;
    std::map<int, PacketizedElementaryStream> m_streams;
    int m_version = 0; ///< number of calls to `addStream`
    bool m_isOutdated = false;
    TableSection m_section;
};
