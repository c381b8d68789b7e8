#include "software/file_export_filters/common_qt/output_file.h"

#include "common/system/file.h"

bool OutputFile::open(const QString& path, QIODevice::OpenMode mode) {
    m_file.close();
    m_syncError.clear();
    m_file.setFileName(path);
    return m_file.open(mode | QIODevice::Unbuffered);
}

bool OutputFile::finish() {
    if (m_file.isOpen())
        m_syncError = QString::fromStdString(Common::File::sync(m_file.handle()));
    m_file.close();
    return m_syncError.isEmpty();
}

bool OutputFile::write(const void* data, std::uint64_t size) {
    const char* next = static_cast<const char*>(data);
    while (size > 0) {
        const qint64 written = m_file.write(next, qint64(size));
        if (written <= 0)
            return false;
        next += written;
        size -= std::uint64_t(written);
    }
    return true;
}

void OutputFile::cutAt(std::uint64_t position) {
    m_file.resize(qint64(position));
    m_file.seek(qint64(position));
}
