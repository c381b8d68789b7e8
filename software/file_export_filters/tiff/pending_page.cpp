#include "software/file_export_filters/tiff/pending_page.h"

#include <algorithm>
#include <cstring>

void PendingPage::begin(std::uint64_t expectedSize) {
    m_start = m_file.size();
    m_appended.clear();
    m_appended.reserve(expectedSize);
    m_changes.clear();
}

bool PendingPage::commit() {
    bool written = m_file.seek(m_start) && m_file.write(m_appended.data(), m_appended.size());
    for (const Change& change : m_changes)
        written =
            written && m_file.seek(change.position) && m_file.write(change.bytes.data(), change.bytes.size());
    return written;
}

std::int64_t PendingPage::read(void* data, std::uint64_t size) {
    std::int64_t count = 0;
    if (m_position < m_start) {
        count = m_file.seek(m_position) ? m_file.read(data, std::min(size, m_start - m_position)) : -1;
    } else if (m_position < this->size()) {
        count = std::int64_t(std::min(size, this->size() - m_position));
        std::memcpy(data, m_appended.data() + (m_position - m_start), std::size_t(count));
    }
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
        const std::uint64_t replaced = std::min(size, m_appended.size() - offset);
        std::copy_n(bytes, replaced, m_appended.begin() + std::ptrdiff_t(offset));
        m_appended.insert(m_appended.end(), bytes + replaced, bytes + size);
    }
    m_position += size;
    return std::int64_t(size);
}
