/*
 * Assembles one page in memory between `begin` and `commit`, while reads and writes go to
 * whichever place holds the bytes at `m_position`. Bytes from `m_start` on live in `m_appended`,
 * and writes before it are queued in `m_changes`. Reads also use the page that was committed last,
 * and turn to the file only for older bytes.
 */
#include "software/file_export_filters/tiff/pending_page.h"

#include <algorithm>

void PendingPage::begin(std::uint64_t expectedSize) {
    m_start = m_file.size();
    m_appended.clear();
    m_appended.reserve(expectedSize);
    m_changes.clear();
}

bool PendingPage::commit() {
    // The page goes first, because the changes may refer to it. If appending fails, no earlier
    // byte is touched.
    bool written = m_file.seek(m_start) && m_file.write(m_appended.data(), m_appended.size());
    for (const Change& change : m_changes)
        written =
            written && m_file.seek(change.position) && m_file.write(change.bytes.data(), change.bytes.size());
    if (written) {
        m_previousPage.swap(m_appended);
        m_previousPageStart = m_start;
    }
    return written;
}

std::int64_t PendingPage::read(void* data, std::uint64_t size) {
    const auto copy = [&](const std::vector<char>& page, std::uint64_t start) {
        // A position past the end gives a count of 0, as at the end of a file.
        const std::uint64_t offset = std::min<std::uint64_t>(m_position - start, page.size());
        const std::uint64_t count = std::min(size, page.size() - offset);
        std::copy_n(page.data() + offset, count, static_cast<char*>(data));
        return std::int64_t(count);
    };
    std::int64_t count = -1;
    if (m_position >= m_start)
        count = copy(m_appended, m_start);
    else if (m_position >= m_previousPageStart && !m_previousPage.empty())
        count = copy(m_previousPage, m_previousPageStart);
    else if (m_file.seek(m_position))
        count = m_file.read(data, std::min(size, m_start - m_position));
    m_position += std::uint64_t(std::max<std::int64_t>(count, 0));
    return count;
}

std::int64_t PendingPage::write(const void* data, std::uint64_t size) {
    const char* bytes = static_cast<const char*>(data);
    if (m_position < m_start) {
        m_changes.push_back({m_position, {bytes, bytes + size}});
    } else {
        const std::uint64_t offset = m_position - m_start;
        if (offset > m_appended.size())
            m_appended.resize(offset);
        // With `m_start` at 1000 and 10 bytes appended, writing 8 bytes at 1006 replaces 4 bytes
        // and adds 4.
        const std::uint64_t replaced = std::min(size, m_appended.size() - offset);
        std::copy_n(bytes, replaced, m_appended.begin() + std::ptrdiff_t(offset));
        m_appended.insert(m_appended.end(), bytes + replaced, bytes + size);
    }
    m_position += size;
    return std::int64_t(size);
}
