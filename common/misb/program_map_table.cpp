/*
 * Keeps the streams of one program and describes them in a table section. `addStream` only marks
 * the table as outdated, so several additions in a row cost one rebuild, done by the next `send`.
 * Later calls repeat the same section with the same version, which tells receivers that nothing
 * has changed.
 */
#include "common/misb/program_map_table.h"

#include "common/misb/transport_stream.h"
#include "common/system/raise.h"

#include <algorithm>

void ProgramMapTable::addStream(int id, int streamType, int width, int height) {
    // Must be checked before the insertion. The first stream added keeps providing the clock, even
    // if later ones have lower IDs.
    if (m_streams.empty())
        m_clockPid = id;
    const auto [stream, isNew] = m_streams.try_emplace(id, id, streamType, width, height);
    if (!isNew)
        stream->second.change(streamType, width, height);
    ++m_version;
    m_isOutdated = true;
}

bool ProgramMapTable::hasPictures() const {
    return std::any_of(m_streams.begin(), m_streams.end(),
                       [](const auto& stream) { return !stream.second.isMetadata(); });
}

PacketizedElementaryStream* ProgramMapTable::stream(int id) {
    const auto found = m_streams.find(id);
    return found == m_streams.end() ? nullptr : &found->second;
}

void ProgramMapTable::send(DatagramSender& sender) {
    if (m_isOutdated)
        build();
    m_section.send(m_pid, sender);
}

void ProgramMapTable::build() {
    constexpr std::uint8_t metadataDescriptors[] = {
        // metadata_descriptor: format 0x0102, identified by "KLVA", service 0
        0x26, 0x09, 0x01, 0x02, 0xFF, 'K', 'L', 'V', 'A', 0x00, 0x0F,
        // metadata_std_descriptor: leak rate in 480, buffer size 16, leak rate out 0
        0x27, 0x09, 0xC0, 0x01, 0xE0, 0xC0, 0x00, 0x10, 0xC0, 0x00, 0x00};

    const std::uint8_t program[] = {std::uint8_t(0xE0 | m_clockPid >> 8), std::uint8_t(m_clockPid), 0xF0, 0};
    Common::ByteArray content(program, sizeof program);
    for (const auto& [id, stream] : m_streams) {
        // Metadata entries take 27 bytes, 5 plus two descriptors of 11 each; entries for pictures
        // take 5.
        const std::size_t descriptors = stream.isMetadata() ? sizeof metadataDescriptors : 0;
        const std::uint8_t entry[] = {std::uint8_t(stream.streamType()), std::uint8_t(id >> 8),
                                      std::uint8_t(id), 0xF0, std::uint8_t(descriptors)};
        // Checked before appending, so that no entry is cut off. The map is sorted by ID, so the
        // streams with the highest IDs are left out. They can still be sent, but receivers don't
        // find them in the table.
        if (content.size() + sizeof entry + descriptors > TableSection::maxContentSize) {
            Common::report(Common::Log::Warning,
                           Common::text("Program ", m_program,
                                        " has too many streams to announce: those from ", id,
                                        " on are left out."));
            break;
        }
        content.append(entry, sizeof entry);
        content.append(metadataDescriptors, descriptors);
    }
    m_section.build(0x02, number(), m_version, content);
    m_isOutdated = false;
}
