#include "software/file_export_filters/reelfile/marker_journal.h"

#include "common/system/file.h"
#include "interfaces/native_format.h"
#include "software/file_export_filters/reelfile/file_layout.h"

#include <QDataStream>
#include <QFileInfo>

MarkerJournal::MarkerJournal(const QString& recording)
    : m_file(recording + Lumetra::markerJournalExtension) {}

void MarkerJournal::writeNew(const Map& markers) {
    if (markers.size() == m_written.size() ||
        (!m_file.isOpen() &&
         !m_file.open(QIODevice::WriteOnly | QIODevice::Truncate | QIODevice::Unbuffered)))
        return;
    QDataStream stream(&m_file);
    for (const auto& [time, text] : markers)
        if (m_written.emplace(time, text).second)
            stream << quint64(time) << text;
    if (stream.status() == QDataStream::Ok && Common::File::sync(m_file.handle()).empty())
        return;
    // The next call writes all markers again.
    m_file.close();
    m_written.clear();
}

MarkerJournal::Map MarkerJournal::read() {
    Map markers;
    // A recording from elsewhere can come with anything under this name, even something without an end.
    if (!QFileInfo(m_file).isFile() || !m_file.open(QIODevice::ReadOnly))
        return markers;
    // The last marker may be incomplete.
    QDataStream stream(m_file.read(1 << 20));
    m_file.close();
    quint64 time;
    QString text;
    while (markers.size() < FileLayout::maxMarkers && (stream >> time >> text).status() == QDataStream::Ok)
        markers.emplace(time, text);
    return markers;
}

void MarkerJournal::remove() {
    m_file.close();
    m_file.remove();
}
