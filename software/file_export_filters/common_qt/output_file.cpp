/*
 * Writes files unbuffered, and keeps the reason of a failure in `m_error`, because later calls can
 * replace the one in `m_file`. The sync thread uses the file's handle, so `m_sync` ends before the
 * file is closed or removed.
 */
#include "software/file_export_filters/common_qt/output_file.h"

#include "common/system/file.h"

bool OutputFile::open(const QString& path, QIODevice::OpenMode mode) {
    close();
    m_error.clear();
    m_file.setFileName(path);
    return m_file.open(mode | QIODevice::Unbuffered);
}

bool OutputFile::openForMultipleFrames(const QString& path, QIODevice::OpenMode mode) {
    if (!open(path, mode))
        return false;
    m_sync.emplace(m_file.handle());
    return true;
}

void OutputFile::close() {
    m_sync.reset();
    if (m_file.isOpen() && m_file.size() == 0)
        m_file.remove();
    m_file.close();
}

bool OutputFile::finish() {
    m_error.clear();
    if (m_file.isOpen() && m_file.size() > 0) {
        // An error that the thread has met takes precedence, because the final sync might not
        // report it again.
        const std::string syncError = m_sync ? m_sync->stop() : std::string();
        m_error = QString::fromStdString(syncError.empty() ? Common::File::sync(m_file.handle()) : syncError);
    }
    close();
    return m_error.isEmpty();
}

bool OutputFile::write(const void* data, std::uint64_t size) {
    m_error.clear();
    if (m_sync)
        if (const std::string error = m_sync->error(); !error.empty())
            return fail(QString::fromStdString(error));
    const char* next = static_cast<const char*>(data);
    while (size > 0) {
        const qint64 written = m_file.write(next, qint64(size));
        // Zero counts as a failure too, or the loop might never end.
        if (written <= 0)
            return fail(m_file.errorString());
        next += written;
        size -= std::uint64_t(written);
    }
    return true;
}

bool OutputFile::fail(const QString& error) {
    m_error = error;
    if (!m_sync)
        m_file.remove();
    return false;
}

void OutputFile::cutAt(std::uint64_t position) {
    m_file.resize(qint64(position));
    // Writing continues at the new end even if the position was before it.
    m_file.seek(qint64(position));
}

void OutputFile::remove() {
    m_sync.reset();
    m_file.remove();
}
