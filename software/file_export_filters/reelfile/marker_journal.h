#pragma once

#include "interfaces/export_filter.h"

#include <QFile>

/// Stores the event markers of a recording in a small file beside it, until the recording is closed. After a
/// crash, the next reader finds them there. Use this class on one thread at a time.
class MarkerJournal {
public:
    using Map = Lumetra::ExportFilter::EventMarkers;

    explicit MarkerJournal(const QString& recording);

    /// Adds those that the file doesn't have, and waits until they are on the drive. No frame is
    /// lost when that fails: the close stores them all the same.
    void writeNew(const Map& markers);
    /// What a crash has left.
    Map read();
    void remove();

private:
    QFile m_file;
    Map m_written;
};
