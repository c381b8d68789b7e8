#pragma once

#include <QFile>

#include <cstdint>
#include <type_traits>

/// A file being written, without a buffer of its own: what a write accepted has reached the
/// system, so that a full disk shows with the frame that it hits.
class OutputFile {
public:
    /// Replaces an existing file, unless the mode says otherwise.
    bool open(const QString& path, QIODevice::OpenMode mode = QIODevice::WriteOnly | QIODevice::Truncate);
    bool isOpen() const { return m_file.isOpen(); }
    void close() { m_file.close(); }
    /// Closes the file once all of it is on the drive. False when that failed.
    bool finish();

    bool write(const void* data, std::uint64_t size);
    template <typename Value>
    bool writeValue(const Value& value) {
        static_assert(std::is_trivially_copyable_v<Value>);
        return write(&value, sizeof value);
    }

    /// Less than the size at the end of the file.
    std::int64_t read(void* data, std::uint64_t size) {
        return m_file.read(static_cast<char*>(data), qint64(size));
    }

    std::uint64_t size() const { return std::uint64_t(m_file.size()); }
    std::uint64_t position() const { return std::uint64_t(m_file.pos()); }
    bool seek(std::uint64_t position) { return m_file.seek(qint64(position)); }
    /// Drops what lies behind the position and goes on from there.
    void cutAt(std::uint64_t position);
    /// Half a picture would pass for one.
    void discard() { m_file.remove(); }

    /// Why the last call failed.
    QString errorString() const { return m_syncError.isEmpty() ? m_file.errorString() : m_syncError; }

private:
    QFile m_file;
    QString m_syncError;
};
