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

void RecordDestination::check() const {
    if (const std::string problem = DestinationCheck::problem(question, format->settings().destination);
        !problem.empty())
        Common::raiseUnlogged(problem);
    if (!conversions.valid())
        return;
    if (conversions.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        Common::raiseUnlogged("The drive with files of a conversion doesn't answer.");
    conversions.get();
}

bool areAnswered(const RecordDestinations& destinations, std::chrono::seconds patience) {
    const auto isAnswered = [end = std::chrono::steady_clock::now() + patience](const auto& question) {
        return !question.valid() || question.wait_until(end) == std::future_status::ready;
    };
    return std::ranges::all_of(destinations, [&](const RecordDestination& asked) {
        return isAnswered(asked.question) && isAnswered(asked.conversions);
    });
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

RecordDestinations RecordFormats::askDrives(const std::map<CameraKey, CameraHandle>& cameras) const {
    CameraDescriptions descriptions;
    for (const auto& [key, camera] : cameras)
        descriptions[key] = camera->description();
    // A recording in memory needs none to begin.
    const bool isInMemory = theApplication->recordSettings().UseMemoryRecording;
    RecordDestinations destinations;
    for (const auto& format : m_open)
        if (isInMemory)
            destinations.push_back({format, {}, {}});
        else
            destinations.push_back({format,
                                    DestinationCheck::ask(format->settings().destination, format->format()),
                                    format->tryConversions(descriptions)});
    return destinations;
}

} // namespace Ostrel
