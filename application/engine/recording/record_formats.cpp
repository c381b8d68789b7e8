#include "application/engine/recording/record_formats.h"

#include "application/engine/announce.h"
#include "application/engine/settings.h"
#include "common/system/ask_in_background.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>

#include <algorithm>

namespace Ostrel {

namespace {

/// Nobody waits for the answer.
void warnOfProblem(const FileSink::Settings& format) {
    Common::askInBackground([format] {
        const std::string problem = DestinationCheck::await(format.destination, format.format);
        if (!problem.empty())
            QMetaObject::invokeMethod(
                QCoreApplication::instance(), [problem] { announce(Common::Log::Warning, problem); },
                Qt::QueuedConnection);
    });
}

} // namespace

bool areAnswered(const RecordDestinations& destinations) {
    return std::ranges::all_of(destinations, DestinationCheck::isAnswered, &RecordDestination::question);
}

bool isOneFull(const RecordDestinations& destinations) {
    return std::ranges::any_of(destinations, [](const RecordDestination& asked) {
        return asked.question.valid() && DestinationCheck::isAnswered(asked.question) &&
               asked.question.get().isFull;
    });
}

bool RecordFormats::choose(const QVector<FileSink::Settings>& formats) {
    if (formats == m_chosen)
        return false;
    m_chosen = formats;
    m_open.clear();
    for (const FileSink::Settings& format : formats) {
        if (!format.isValid())
            continue;
        try {
            m_open += boost::make_shared<FileSink>(format, Operation::Record);
            warnOfProblem(format);
        } catch (...) {
            announce(Common::Log::Error, Common::currentExceptionText());
        }
    }
    return true;
}

RecordDestinations RecordFormats::askDrives() const {
    // A recording in memory needs none to begin.
    const bool isInMemory = theApplication->recordSettings().UseMemoryRecording;
    RecordDestinations destinations;
    for (const auto& format : m_open)
        destinations.push_back(
            {format, isInMemory ? DestinationCheck::Question()
                                : DestinationCheck::ask(format->settings().destination, format->format())});
    return destinations;
}

} // namespace Ostrel
