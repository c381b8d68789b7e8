#pragma once

#include "interfaces/export_filter.h"

#include <QFile>

/// Stores the event markers of a recording in a small file beside it, until the recording is closed. After a
/// crash, the next reader finds them there. Use this class on one thread at a time.
class MarkerJournal {
public:
    using Map = Lumetra::ExportFilter::EventMarkers;

    explicit MarkerJournal(const QString& recording);

    /// Adds the markers that the file doesn't have yet, and waits until they are on the drive. A failure
    /// doesn't affect the recording, which stores the markers when it is closed.
    void writeNew(const Map& markers);
    /// Returns the markers that remain after a crash.
    Map read();
    void remove();

private:
    QFile m_file;
    Map m_written;
};
