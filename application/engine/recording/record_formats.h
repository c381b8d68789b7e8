#pragma once

#include "application/engine/recording/destination_check.h"
#include "application/engine/recording/file_sink.h"

#include <boost/shared_ptr.hpp>

#include <QVector>

#include <vector>

namespace Ostrel {

/// A format of a recording that is to begin. Its drive has been asked whether it is awake.
struct RecordDestination {
    boost::shared_ptr<FileSink> format;
    /// None in memory.
    DestinationCheck::Question question;
};
using RecordDestinations = std::vector<RecordDestination>;
bool areAnswered(const RecordDestinations& destinations);
bool isOneFull(const RecordDestinations& destinations);

/// The chosen recording formats. Those that can be used are open for their settings; they record nothing.
class RecordFormats {
public:
    /// Opens them. False: these had been chosen before.
    bool choose(const QVector<FileSink::Settings>& formats);
    /// In the order in which they were chosen.
    const QVector<boost::shared_ptr<FileSink>>& open() const { return m_open; }
    void close() { m_open.clear(); }

    RecordDestinations askDrives() const;

private:
    QVector<FileSink::Settings> m_chosen;
    QVector<boost::shared_ptr<FileSink>> m_open;
};

} // namespace Ostrel
