#pragma once

#include "software/file_export_filters/common_qt/output_file.h"

#include <vector>

/// A file whose next page is put together in memory. Until `commit` nothing of it is in the
/// file, so that a page which fails leaves no trace. The one before it is read from memory, too:
/// network folders that the desktop has opened take nothing more once a file was read.
class PendingPage {
public:
    explicit PendingPage(OutputFile& file) : m_file(file) {}

    /// Another file has taken the place of the former one.
    void forgetPreviousPage() { m_previousPage.clear(); }
    /// The page will lie behind what the file holds now.
    void begin(std::uint64_t expectedSize);
    /// Appends the page, then changes what lies before it. When this fails, the file has to be
    /// cut where the page began.
    bool commit();
    std::uint64_t start() const { return m_start; }

    /// As the functions of a file, from the place that `seek` set.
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
    /// Where the file ends and the page begins.
    std::uint64_t m_start = 0;
    std::uint64_t m_position = 0;
    std::vector<char> m_appended;
    std::uint64_t m_previousPageStart = 0;
    std::vector<char> m_previousPage;
    std::vector<Change> m_changes;
};
