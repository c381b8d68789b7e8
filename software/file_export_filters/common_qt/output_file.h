#pragma once

#include <QFile>

#include <cstdint>
#include <type_traits>

/// A file being written, without a buffer of its own: what a write accepted has reached the
/// system, so that a full disk shows with the frame that it hits.
class OutputFile {
public:
    /// Replaces an existing file.
    bool open(const QString& path);
    bool isOpen() const { return m_file.isOpen(); }
    void close() { m_file.close(); }

    bool write(const void* data, std::uint64_t size);
    template <typename Value>
    bool writeValue(const Value& value) {
        static_assert(std::is_trivially_copyable_v<Value>);
        return write(&value, sizeof value);
    }

    std::uint64_t position() const { return std::uint64_t(m_file.pos()); }
    bool seek(std::uint64_t position) { return m_file.seek(qint64(position)); }
    /// Drops what lies behind the position and goes on from there.
    void cutAt(std::uint64_t position);

    /// Why the last call failed.
    QString errorString() const { return m_file.errorString(); }

private:
    QFile m_file;
};
