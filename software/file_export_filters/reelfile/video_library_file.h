#pragma once

#include "common/system/file.h"

#include <QString>

#include <atomic>
#include <cstdint>
#include <limits>
#include <string>
#include <type_traits>

/// The file of a recording, locked while it is open: a writer has it alone, readers share it.
/// Positions are explicit, so any thread may read and write. Failures raise with the path and
/// the system's reason.
class VideoLibraryFile {
public:
    explicit VideoLibraryFile(const QString& path) : m_path(path) {}
    ~VideoLibraryFile();
    VideoLibraryFile(const VideoLibraryFile&) = delete;
    VideoLibraryFile& operator=(const VideoLibraryFile&) = delete;

    /// Makes the file, or empties it unless somebody has it open.
    void create();
    /// Also opens what may only be read. False when it is being written.
    bool open();
    /// Exchanges a reader's lock for the writer's, and back. False when somebody else has it open.
    bool lockForWriting();
    bool lockForReading();
    bool isWritable() const { return m_isWritable; }

    const QString& path() const { return m_path; }
    int descriptor() const { return m_descriptor; }
    std::uint64_t size() const;
    /// Within the last hour, by the clock of its drive.
    bool hasJustChanged() const;
    /// Of the drive; no limit when it can't tell.
    std::uint64_t availableSpace() const { return Common::File::availableSpace(m_descriptor); }

    /// From any thread: from now on all reading fails, so that a long search ends.
    void cancelReading() { m_isCanceled = true; }
    bool isCanceled() const { return m_isCanceled; }

    /// False when the file ends before, or can't be read there.
    bool read(std::uint64_t position, void* data, std::uint64_t size) const;
    template <typename Block>
    bool read(std::uint64_t position, Block& block) const {
        static_assert(std::is_trivially_copyable_v<Block>);
        return read(position, &block, sizeof block);
    }
    /// `end` is how far it came, also when it raises.
    void write(std::uint64_t position, const void* data, std::uint64_t size, std::uint64_t* end = nullptr);
    template <typename Block>
    void write(std::uint64_t position, const Block& block) {
        static_assert(std::is_trivially_copyable_v<Block>);
        write(position, &block, sizeof block);
    }

    /// Past the system's cache, where the drive can: everything written is then a multiple
    /// of 4096 bytes, in memory and in the file.
    void setDirect(bool direct);
    /// Gives the file room that may be written in any order. False where the drive can't do that,
    /// or doesn't tell such room from what was written.
    bool reserve(std::uint64_t begin, std::uint64_t end);
    /// Up to where the file was written without a gap, counted from a place in it: behind a gap
    /// of a recording that was never closed nothing counts.
    std::uint64_t writtenEnd(std::uint64_t begin) const;
    /// Starts to bring to the drive what lies in the system's cache, without waiting.
    void startSync();
    /// Waits until all is on the drive. Raises also when somebody has deleted the file.
    void sync();
    bool isDeleted() const { return Common::File::isDeleted(m_descriptor); }
    void cutAt(std::uint64_t size);
    void remove();

    [[noreturn]] void fail(const char* operation, int error) const;

private:
    [[noreturn]] void fail(const char* operation, const std::string& reason) const;
    bool lock(int kind);
    bool isUnused() const;
    /// Whether it ends with such room.
    bool hasReservedSpace() const;

    const QString m_path;
    int m_descriptor = -1;
    bool m_isWritable = false;
    std::atomic<bool> m_isDirect = false;
    std::atomic<bool> m_isCanceled = false;
    /// Where in the file was read last.
    mutable std::atomic<std::uint64_t> m_lastStretch = 0;
};
