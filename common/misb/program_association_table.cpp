/*
 * Sorts streams into programs by dividing their ID by 100, and sends their payloads together with
 * the tables that announce them. Adding a stream may choose or move table PIDs, which marks the
 * association table as outdated until `sendPsi` rebuilds it. No timer runs: tables only go out
 * from within `sendAccessUnit`, ahead of the payload.
 */
#include "common/misb/program_association_table.h"

#include "common/misb/transport_stream.h"

#include <algorithm>

void ProgramAssociationTable::addProgramStream(int id, int streamType, int width, int height) {
    const int program = id / 100;
    m_programs.try_emplace(program, program).first->second.addStream(id, streamType, width, height);
    // A new program has no table PID yet, and an older table may occupy the new stream's PID. The
    // stream is added before this loop so that `freePid` avoids its ID: adding stream 100 moves
    // program 1's table away from 100.
    for (auto& [otherProgram, table] : m_programs)
        if (table.pid() == associationPid || table.pid() == id) {
            table.setPid(freePid(otherProgram));
            m_isOutdated = true;
        }
}

bool ProgramAssociationTable::isFree(int pid) const {
    return pid != associationPid &&
           std::none_of(m_programs.begin(), m_programs.end(), [&](const auto& program) {
               return program.second.pid() == pid || program.second.hasStream(pid);
           });
}

/// Returns a PID for the table of a program: a hundred times the program's number, unless this is already
/// used.
int ProgramAssociationTable::freePid(int program) const {
    // Stream 99 is in program 0, whose first choice, 0, belongs to the association table. Its
    // table gets the highest free PID below `nullPid`.
    int pid = program * 100;
    if (!isFree(pid))
        for (pid = nullPid - 1; !isFree(pid);)
            --pid;
    return pid;
}

int ProgramAssociationTable::sendAccessUnit(int id, bool colour, const void* data, int size,
                                            bool randomAccess, std::uint64_t timestamp) {
    const auto now = std::chrono::steady_clock::now();
    if (m_psiEnabled && (!m_psiSent || now - *m_psiSent > std::chrono::milliseconds(100))) {
        m_psiSent = now;
        sendPsi();
    }
    const auto program = m_programs.find(id / 100);
    PacketizedElementaryStream* stream = program == m_programs.end() ? nullptr : program->second.stream(id);
    return stream ? stream->send(colour, data, size, randomAccess, timestamp, m_sender) : 0;
}

void ProgramAssociationTable::enablePsi() {
    m_psiEnabled = true;
    m_psiSent.reset();
}

void ProgramAssociationTable::sendPsi() {
    if (m_isOutdated)
        build();
    m_section.send(associationPid, m_sender);
    // Send the programs with pictures first, because some receivers only show the first program that they
    // find.
    for (const bool pictures : {true, false})
        for (auto& [program, table] : m_programs)
            if (table.hasPictures() == pictures)
                table.send(m_sender);
}

void ProgramAssociationTable::build() {
    constexpr int transportStreamId = 0x1004;
    Common::ByteArray programs;
    for (const auto& [program, table] : m_programs) {
        // Three reserved bits precede the 13-bit PID. Program 1 with PID 100 becomes 03 E9 E0 64,
        // as its number is 1001.
        const std::uint8_t entry[] = {std::uint8_t(table.number() >> 8), std::uint8_t(table.number()),
                                      std::uint8_t(0xE0 | table.pid() >> 8), std::uint8_t(table.pid())};
        programs.append(entry, sizeof entry);
    }
    m_section.build(0x00, transportStreamId, m_nextVersion++, programs);
    m_isOutdated = false;
}
