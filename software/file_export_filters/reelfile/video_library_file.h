#pragma once

#include "common/system/file.h"

#include <QString>

#include <atomic>
#include <cstdint>
#include <limits>
#include <string>
#include <type_traits>

/// The file of a recording. While it is open, it is locked, either by a single writer or by any number of
/// readers. Any thread may read and write, because each call specifies the position. Errors are thrown with
/// the path and the system's reason.
class VideoLibraryFile {
public:
    explicit VideoLibraryFile(const QString& path) : m_path(path) {}
    ~VideoLibraryFile();
    VideoLibraryFile(const VideoLibraryFile&) = delete;
    VideoLibraryFile& operator=(const VideoLibraryFile&) = delete;

    /// Creates the file, or empties an existing one. Throws if that is in use.
    void create();
    /// Also opens files that can only be read. Returns false if the file is being written.
    bool open();
    /// These replace a reader's lock by the writer's lock, and the other way round. They return false if the
    /// file is open elsewhere.
    bool lockForWriting();
    bool lockForReading();
    bool isWritable() const { return m_isWritable; }

    const QString& path() const { return m_path; }
    int descriptor() const { return m_descriptor; }
    std::uint64_t size() const;
    /// Returns true if the file has changed within the last hour, according to the clock of its drive.
    bool hasJustChanged() const;
    /// Returns the free space on the drive, or the highest possible number if it is unknown.
    std::uint64_t availableSpace() const { return Common::File::availableSpace(m_descriptor); }

    /// Makes all reads fail from now on, to end a long search. Thread-safe.
    void cancelReading() { m_isCanceled = true; }
    bool isCanceled() const { return m_isCanceled; }

    /// Returns false if the file is too short, or if the drive can't read it.
    bool read(std::uint64_t position, void* data, std::uint64_t size) const;
    template <typename Block>
    bool read(std::uint64_t position, Block& block) const {
        static_assert(std::is_trivially_copyable_v<Block>);
        return read(position, &block, sizeof block);
    }
    /// Sets `end` to the end of the part that was written, even if it throws.
    void write(std::uint64_t position, const void* data, std::uint64_t size, std::uint64_t* end = nullptr);
    template <typename Block>
    void write(std::uint64_t position, const Block& block) {
        static_assert(std::is_trivially_copyable_v<Block>);
        write(position, &block, sizeof block);
    }

    /// Bypasses the system's cache if the drive supports this. The address, position and size of everything
    /// written must then be multiples of 4096 bytes.
    void setDirect(bool direct);
    /// Reserves space that can be written in any order. Returns false if the drive doesn't support this, or
    /// if it can't distinguish reserved space from written data.
    bool reserve(std::uint64_t begin, std::uint64_t end);
    /// Returns the end of the part that was written without a gap, searching forward from `begin`. In a
    /// recording that was never closed, nothing after a gap counts.
    std::uint64_t writtenEnd(std::uint64_t begin) const;
    /// Starts writing the data in the system's cache to the drive, without waiting.
    void startSync();
    /// Waits until everything is on the drive. Throws if this fails, or if the file has been deleted.
    void sync();
    bool isDeleted() const { return Common::File::isDeleted(m_descriptor); }
    void cutAt(std::uint64_t size);
    void remove();

    [[noreturn]] void fail(const char* operation, int error) const;

private:
    [[noreturn]] void fail(const char* operation, const std::string& reason) const;
    bool lock(int kind);
    bool isUnused() const;
    /// Returns true if the file ends with reserved space.
    bool hasReservedSpace() const;

    const QString m_path;
    int m_descriptor = -1;
    bool m_isWritable = false;
    std::atomic<bool> m_isDirect = false;
    std::atomic<bool> m_isCanceled = false;
    /// The part of the file that was read last.
    mutable std::atomic<std::uint64_t> m_lastStretch = 0;
};
