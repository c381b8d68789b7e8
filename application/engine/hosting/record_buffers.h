#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// The buffers for a driver that doesn't create frames itself. The driver fills them in turn. They consist of
/// whole memory pages, and are allocated each time the driver is armed.
class RecordBuffers {
public:
    RecordBuffers() = default;
    /// Throws if there isn't enough memory.
    RecordBuffers(std::size_t count, std::size_t size);
    /// Creates only the table, because the driver adds its own buffers to it.
    explicit RecordBuffers(std::size_t count) : m_table(count) {}
    RecordBuffers(const RecordBuffers&) = delete;
    RecordBuffers& operator=(const RecordBuffers&) = delete;
    ~RecordBuffers();

    /// Returns null if there are no buffers.
    void** table() { return m_table.empty() ? nullptr : m_table.data(); }
    /// Returns null if the index is invalid.
    const void* at(std::int64_t index) const;

private:
    void* m_pages = nullptr;
    std::size_t m_pagesSize = 0;
    std::vector<void*> m_table;
};
