/*
 * Keeps the program responding while background work waits for a drive. `serveEvents` returns once
 * `isDone` reports the end, and throws `GivenUp` on a timeout or when the user cancels.
 */
#include "application/engine/await_drive.h"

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

GivenUp::GivenUp(const QString& message, bool isWanted)
    : GeneralException(message.toUtf8().constData(), "", 0), isWanted(isWanted) {}

void AwaitDrive::serveEvents(const QString& what,
                             const std::function<bool(std::chrono::milliseconds)>& isDone, DriveLimit limit,
                             bool isShown) {
    // Waits without serving events, so work that ends within 20 ms can't be interrupted by other
    // handlers.
    if (isDone(untilPicturesGoOn))
        return;
    // Counted from here, after the first wait: a limit of 2 s ends after about 2.02 s.
    const auto begin = std::chrono::steady_clock::now();
    std::unique_ptr<Questions::Progress> progress;
    // `isDone` itself waits up to 5 ms, which keeps this loop from using a whole processor core.
    while (!isDone(betweenEvents)) {
        const auto elapsed = std::chrono::steady_clock::now() - begin;
        if (limit && elapsed > *limit)
            throw GivenUp(what + " takes too long: the drive doesn't answer.", false);
        if (isShown && !progress && elapsed > untilShown) {
            progress = Questions::instance().showProgress(QCoreApplication::applicationName(), "Cancel");
            progress->update(what + " ...", 0, 0);
        }
        // Until the window is there, a second click would do the same once more.
        QCoreApplication::processEvents(isShown && !progress ? QEventLoop::ExcludeUserInputEvents
                                                             : QEventLoop::AllEvents);
        if (progress && progress->isCancelled())
            throw GivenUp(what + " was cancelled.", true);
    }
}

} // namespace Ostrel
