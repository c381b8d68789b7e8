/*
 * Maps one block of zeroed memory and divides it into page-aligned buffers, whose addresses fill
 * the table.
 */
#include "application/engine/hosting/record_buffers.h"

#include "common/system/raise.h"

#include <sys/mman.h>
#include <unistd.h>

RecordBuffers::RecordBuffers(std::size_t count, std::size_t size) {
    const std::size_t page = sysconf(_SC_PAGESIZE);
    // Rounds up to whole pages: with pages of 4096 bytes, a size of 5000 gives 8192.
    const std::size_t distance = (size + page - 1) / page * page;
    if (distance == 0 || count == 0) {
        m_table.resize(count);
        return;
    }
    // If the product overflows, `m_pages` stays null and the error below is raised.
    if (!__builtin_mul_overflow(distance, count, &m_pagesSize)) {
        void* pages = mmap(nullptr, m_pagesSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (pages != MAP_FAILED)
            m_pages = pages;
    }
    if (!m_pages)
        Common::raiseUnlogged(Common::text("No memory for ", count, " record buffers of ", size, " bytes."));
    for (std::size_t i = 0; i < count; ++i)
        m_table.push_back(static_cast<char*>(m_pages) + i * distance);
}

RecordBuffers::~RecordBuffers() {
    if (m_pages)
        munmap(m_pages, m_pagesSize);
}

// The index comes from the driver, so check both ends.
const void* RecordBuffers::at(std::int64_t index) const {
    return index >= 0 && index < static_cast<std::int64_t>(m_table.size()) ? m_table[index] : nullptr;
}
