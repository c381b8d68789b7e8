#pragma once

#include "software/file_export_filters/common_qt/periodic_sync.h"

#include <QFile>

#include <cstdint>
#include <optional>
#include <type_traits>

/// A file being written, without a buffer of its own: what a write accepted has reached the
/// system, so that a full disk shows with the frame that it hits. The file goes when a write
/// fails, as half a picture would pass for one, and when it has stayed empty.
class OutputFile {
public:
    ~OutputFile() { close(); }

    /// Replaces an existing file, unless the mode says otherwise.
    bool open(const QString& path, QIODevice::OpenMode mode = QIODevice::WriteOnly | QIODevice::Truncate);
    /// One that takes frame after frame: those that it has outlive a write that fails, and power cuts.
    bool openForMultipleFrames(const QString& path,
                               QIODevice::OpenMode mode = QIODevice::WriteOnly | QIODevice::Truncate);
    bool isOpen() const { return m_file.isOpen(); }
    void close();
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
    /// Removes the file.
    void remove();

    /// Why the last call failed.
    QString errorString() const { return m_error.isEmpty() ? m_file.errorString() : m_error; }

private:
    bool fail(const QString& error);

    QFile m_file;
    /// Only of a file for frames.
    std::optional<PeriodicSync> m_sync;
    QString m_error;
};
