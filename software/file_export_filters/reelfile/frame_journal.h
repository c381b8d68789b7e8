#pragma once

#include "software/file_export_filters/reelfile/recording_structure.h"

#include <QFile>

#include <deque>
#include <mutex>

/// Stores the positions of frames in a small file beside a recording that has no intact index, because it
/// isn't closed yet or is damaged. The next reader only has to search for the frames that follow these.
/// During the recording, one thread adds frames, and another one writes those that are safe on the drive to
/// the journal.
class FrameJournal {
public:
    explicit FrameJournal(const QString& recording);

    /// Adds the frame that begins at `offset`.
    void add(std::uint64_t offset, const FileLayout::FrameBlock& frame);
    /// Writes the frames that are safe on the drive, which are those before `syncedEnd`. A failure doesn't
    /// affect the recording.
    void writeUpTo(std::uint64_t syncedEnd);
    /// Returns how many of the frames that aren't in the journal yet end after `syncedEnd`.
    std::size_t countUnwrittenAfter(std::uint64_t syncedEnd) const;

    /// Adds the frames in the journal to a new structure, as far as the recording contains them. Frames that
    /// are added to the journal later are written after these.
    void recoverFrames(const VideoLibraryFile& recording, RecordingStructure& structure);
    void remove();

private:
    struct FrameLocation {
        std::uint64_t offset;
        std::uint64_t timestamp;
        std::uint32_t stream;
        std::uint32_t payloadSize;

        std::uint64_t end() const { return offset + FileLayout::frameBlockSize(payloadSize); }
        bool isIn(const VideoLibraryFile& recording) const;
    };

    QFile m_file;
    qint64 m_writtenSize = 0;

    mutable std::mutex m_mutex;
    /// Protected by `m_mutex`.
    std::deque<FrameLocation> m_unwritten;
};
