#include "application/engine/blocking_work.h"

#include "application/engine/questions.h"

#include <QCoreApplication>

namespace Ostrel {

using namespace std::chrono_literals;

namespace {

/// Most drives answer before a picture could be late.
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
        // Until the window is there, a second click would do the same once more.
        QCoreApplication::processEvents(!what.isEmpty() && !progress ? QEventLoop::ExcludeUserInputEvents
                                                                     : QEventLoop::AllEvents);
        if (progress && progress->isCanceled())
            return false;
    }
    return true;
}

} // namespace Ostrel
