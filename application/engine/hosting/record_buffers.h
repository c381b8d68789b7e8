#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// The buffers that a driver without frames of its own writes into in turn: whole pages,
/// taken once for each arming.
class RecordBuffers {
public:
    RecordBuffers() = default;
    /// Raises when there isn't enough memory.
    RecordBuffers(std::size_t count, std::size_t size);
    /// Only the table: the driver enters buffers of its own.
    explicit RecordBuffers(std::size_t count) : m_table(count) {}
    RecordBuffers(const RecordBuffers&) = delete;
    RecordBuffers& operator=(const RecordBuffers&) = delete;
    ~RecordBuffers();

    /// Null when there are no buffers.
    void** table() { return m_table.empty() ? nullptr : m_table.data(); }
    /// Null for an index that names none.
    const void* at(std::int64_t index) const;

private:
    void* m_pages = nullptr;
    std::size_t m_pagesSize = 0;
    std::vector<void*> m_table;
};
