#include "application/engine/blocking_work.h"

#include "application/engine/questions.h"

#include <QCoreApplication>

namespace Ostrel {

using namespace std::chrono_literals;

namespace {

/// How long to wait without processing events. Most drives respond within this time, and no live picture is
/// late because of it.
constexpr auto untilPicturesGoOn = 20ms;
constexpr auto untilShown = 500ms;
constexpr auto betweenEvents = 5ms;

} // namespace

bool BlockingWork::processEventsUntilDone(const QString& what,
                                          const std::function<bool(std::chrono::milliseconds)>& isDone,
                                          std::optional<std::chrono::milliseconds> timeout) {
    if (isDone(untilPicturesGoOn))
        return true;
    const auto begin = std::chrono::steady_clock::now();
    std::unique_ptr<Questions::Progress> progress;
    while (!isDone(betweenEvents)) {
        const auto elapsed = std::chrono::steady_clock::now() - begin;
        if (timeout && elapsed > *timeout)
            return false;
        if (!what.isEmpty() && !progress && elapsed > untilShown) {
            progress = Questions::instance().showProgress(QCoreApplication::applicationName(), "Cancel");
            progress->update(what + " ...", 0, 0);
        }
        // Don't process user input until the window is shown. Otherwise, a second click could start the same
        // work again.
        QCoreApplication::processEvents(!what.isEmpty() && !progress ? QEventLoop::ExcludeUserInputEvents
                                                                     : QEventLoop::AllEvents);
        if (progress && progress->isCanceled())
            return false;
    }
    return true;
}

} // namespace Ostrel
