#pragma once

#include "software/file_export_filters/common_qt/output_file.h"

#include <vector>

/// A file whose next page is assembled in memory. Nothing is written to the file before `commit`, so a page
/// that fails leaves no trace. The previous page is also read from memory, because network folders that were
/// opened by the desktop don't accept any more data after a file has been read.
class PendingPage {
public:
    explicit PendingPage(OutputFile& file) : m_file(file) {}

    /// Must be called when another file replaces the current one.
    void forgetPreviousPage() { m_previousPage.clear(); }
    /// Begins a page at the end of the file.
    void begin(std::uint64_t expectedSize);
    /// Appends the page, and then changes the bytes before it. If this fails, the file has to be truncated to
    /// `start`.
    bool commit();
    std::uint64_t start() const { return m_start; }

    /// Like the functions of a file, beginning at the position that was set by `seek`.
    std::int64_t read(void* data, std::uint64_t size);
    std::int64_t write(const void* data, std::uint64_t size);
    void seek(std::uint64_t position) { m_position = position; }
    std::uint64_t position() const { return m_position; }
    std::uint64_t size() const { return m_start + m_appended.size(); }

private:
    struct Change {
        std::uint64_t position;
        std::vector<char> bytes;
    };

    OutputFile& m_file;
    /// The end of the file, where the page begins.
    std::uint64_t m_start = 0;
    std::uint64_t m_position = 0;
    std::vector<char> m_appended;
    std::uint64_t m_previousPageStart = 0;
    std::vector<char> m_previousPage;
    std::vector<Change> m_changes;
};
