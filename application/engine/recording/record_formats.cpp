/*
 * Opens the chosen recording formats and checks, without blocking, whether the drives they need
 * respond. Each check is a future inside a `RecordDestination`, so a caller starts the checks, may
 * wait for them with a time limit, and then calls `check`, which turns a failed or late one into
 * an exception. An empty future means that there is nothing to check.
 */
#include "application/engine/recording/record_formats.h"

#include "application/engine/settings.h"
#include "application/engine/status_messages.h"
#include "common/system/run_in_background.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>

#include <algorithm>

namespace Ostrel {

namespace {

/// Checks the format's folder in the background, and shows a warning if it can't be used.
void warnOfProblem(const FileSink::Settings& format) {
    // The job gets its own copy of `format` because it may outlive the caller. Its message is
    // queued to the application object's thread instead of being shown from the background.
    Common::runInBackground([format] {
        const std::string problem = DestinationCheck::run(format.destination, format.format);
        if (!problem.empty())
            QMetaObject::invokeMethod(
                QCoreApplication::instance(), [problem] { showMessage(Common::Log::Warning, problem); },
                Qt::QueuedConnection);
    });
}

} // namespace

void RecordDestination::check() const {
    if (const std::string problem = DestinationCheck::problem(folderCheck, format->settings().destination);
        !problem.empty())
        Common::raiseUnlogged(problem);
    if (!conversionCheck.valid())
        return;
    // A wait of zero seconds only polls, so a drive that hangs can't block the caller here.
    if (conversionCheck.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        Common::raiseUnlogged("The drive with files of a conversion doesn't answer.");
    // Returns no value, but rethrows the exception if the check ended with one.
    conversionCheck.get();
}

bool waitForChecks(const RecordDestinations& destinations, std::chrono::seconds timeout) {
    // All checks share one deadline. With a timeout of 5 s, if the first takes 3 s, the others
    // have 2 s left together.
    const auto isFinished = [end = std::chrono::steady_clock::now() + timeout](const auto& result) {
        return !result.valid() || result.wait_until(end) == std::future_status::ready;
    };
    return std::ranges::all_of(destinations, [&](const RecordDestination& destination) {
        return isFinished(destination.folderCheck) && isFinished(destination.conversionCheck);
    });
}

bool isOneFull(const RecordDestinations& destinations) {
    return std::ranges::any_of(destinations, [](const RecordDestination& destination) {
        // `get` would block on a pending check, so an unfinished one counts as not full.
        return destination.folderCheck.valid() && DestinationCheck::isFinished(destination.folderCheck) &&
               destination.folderCheck.get().isFull;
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
        // Caught per format, so that one that can't be opened doesn't keep the others from
        // opening.
        try {
            m_open += boost::make_shared<FileSink>(format, Operation::Record);
            warnOfProblem(format);
        } catch (...) {
            showMessage(Common::Log::Error, Common::currentExceptionText());
        }
    }
    return true;
}

RecordDestinations
RecordFormats::startDestinationChecks(const std::map<CameraKey, CameraHandle>& cameras) const {
    CameraDescriptions descriptions;
    for (const auto& [key, camera] : cameras)
        descriptions[key] = camera->description();
    // A recording in memory can start without any drive.
    const bool isInMemory = theApplication->recordSettings().UseMemoryRecording;
    RecordDestinations destinations;
    // Each destination shares ownership of its sink, which therefore survives a later `choose` or
    // `close`.
    for (const auto& format : m_open)
        if (isInMemory)
            destinations.push_back({format, {}, {}});
        else
            destinations.push_back({format,
                                    DestinationCheck::start(format->settings().destination, format->format()),
                                    format->tryConversions(descriptions)});
    return destinations;
}

} // namespace Ostrel
