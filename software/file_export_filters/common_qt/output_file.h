#pragma once

#include "software/file_export_filters/common_qt/periodic_sync.h"

#include <QFile>

#include <cstdint>
#include <optional>
#include <type_traits>

/// A file that is being written. It has no buffer of its own, so data has reached the system once `write`
/// returns. That way, a full disk is noticed with the first frame that doesn't fit.
///
/// If a write fails, the file is deleted, because half a picture could be mistaken for a complete one. Only
/// files for multiple frames are kept. A file that is still empty when it is closed is deleted as well.
class OutputFile {
public:
    ~OutputFile() { close(); }

    /// Replaces an existing file, unless the mode says otherwise.
    bool open(const QString& path, QIODevice::OpenMode mode = QIODevice::WriteOnly | QIODevice::Truncate);
    /// Opens a file that gets one frame after the other. If a write fails, the file keeps the frames that it
    /// already has. A `PeriodicSync` protects them from power cuts.
    bool openForMultipleFrames(const QString& path,
                               QIODevice::OpenMode mode = QIODevice::WriteOnly | QIODevice::Truncate);
    bool isOpen() const { return m_file.isOpen(); }
    void close();
    /// Closes the file after all of it is stored on the drive. Returns false if this failed.
    bool finish();

    bool write(const void* data, std::uint64_t size);
    template <typename Value>
    bool writeValue(const Value& value) {
        static_assert(std::is_trivially_copyable_v<Value>);
        return write(&value, sizeof value);
    }

    /// Returns the number of bytes read. This is less than `size` at the end of the file.
    std::int64_t read(void* data, std::uint64_t size) {
        return m_file.read(static_cast<char*>(data), qint64(size));
    }

    std::uint64_t size() const { return std::uint64_t(m_file.size()); }
    std::uint64_t position() const { return std::uint64_t(m_file.pos()); }
    bool seek(std::uint64_t position) { return m_file.seek(qint64(position)); }
    /// Removes everything after this position, and continues there.
    void cutAt(std::uint64_t position);
    /// Removes the file.
    void remove();

    /// Why the last call failed.
    QString errorString() const { return m_error.isEmpty() ? m_file.errorString() : m_error; }

private:
    bool fail(const QString& error);

    QFile m_file;
    /// Only for files that get multiple frames.
    std::optional<PeriodicSync> m_sync;
    QString m_error;
};
