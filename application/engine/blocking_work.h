#pragma once

#include "common/system/run_in_background.h"

#include <QObject>
#include <QString>

#include <chrono>
#include <functional>
#include <optional>

// The main thread must not wait for a drive: a sleeping disk can take ten seconds to respond, and a
// disconnected network drive never does. So work that may have to wait for a drive runs on a background
// thread that is never joined. Such a thread must own everything it uses: capture copies and shared pointers,
// never `this` or references.
//
//   situation                                         use
//   the user has clicked and needs the result         runWithProgress
//   the next step needs the result, without a click   runWithTimeout
//   the result may arrive later                       runInBackground, and a timer that polls the result
//   an object is destroyed                            destroyInBackground
//   a recording starts                                DestinationCheck, FileSink::tryConversions
//   a conversion filter reads a file                  FileContent
//   a recording or an export writes its files         a thread of its own. If the user cancels and the drive
//                                                     doesn't respond, RecordingFinisher or ExportControl
//                                                     abandons this thread
//
// `runWithProgress` and `runWithTimeout` process events while they wait. Afterwards, the caller must check
// whether its assumptions still hold, and it must expect to be called again in the meantime.
//
// In a few places, the main thread does wait for a drive, but only for a limited time: up to one second for
// the review directories (`RecordingsManager::loadRecordings`), up to two seconds for the files of a
// conversion whose result it shows (`FileContent`), and at the end of the program until the open recording is
// closed and the last changes are stored. The main thread also creates the files of a new recording, but only
// after their drives have responded.

namespace Ostrel {

/// How long a sleeping disk may take to respond. A drive that takes longer is considered disconnected.
constexpr std::chrono::seconds driveWakeUpTimeout(12);
/// How long a drive that was just in use may take to finish writing and close the files. A drive that takes
/// longer is considered disconnected.
constexpr std::chrono::seconds fileCloseTimeout(5);

namespace BlockingWork {

/// Processes events until `isDone` returns true. Returns false if the user canceled or `timeout` has passed.
/// If `what` is empty, no window is shown.
bool processEventsUntilDone(const QString& what, const std::function<bool(std::chrono::milliseconds)>& isDone,
                            std::optional<std::chrono::milliseconds> timeout);

template <typename Work>
auto run(const QString& what, Work work, std::optional<std::chrono::milliseconds> timeout) {
    auto result = Common::runInBackground(std::move(work));
    const bool isFinished = processEventsUntilDone(
        what, [&](auto time) { return result.wait_for(time) == std::future_status::ready; }, timeout);
    if constexpr (std::is_void_v<decltype(result.get())>) {
        if (isFinished)
            result.get();
        return isFinished;
    } else {
        return isFinished ? std::optional(result.get()) : std::nullopt;
    }
}

} // namespace BlockingWork

/// Runs `work`, which the user has asked for, on a background thread, and processes events until it is done.
/// After half a second, a window with "Cancel" shows `what`, such as "Opening \"a.vl\"". Main thread only.
///
/// Returns the result of `work`, or true if it has none. If the user cancels, returns `nullopt` or false, but
/// the work continues in the background and may still take effect. Propagates exceptions from `work`.
template <typename Work>
[[nodiscard]] auto runWithProgress(const QString& what, Work work) {
    return BlockingWork::run(what, std::move(work), {});
}

/// Like `runWithProgress`, but for work that the user didn't ask for: no window is shown, the user can go on
/// using the program, and the work is abandoned after `timeout`.
template <typename Work>
[[nodiscard]] auto runWithTimeout(Work work, std::chrono::milliseconds timeout) {
    return BlockingWork::run({}, std::move(work), timeout);
}

/// Destroys an object on another thread, because its destructor may wait for a drive. The returned future is
/// ready once the object is destroyed.
///
/// `object` is a shared or unique pointer and should be the last one: otherwise the thread that releases the
/// last pointer waits instead. A `QObject` is disconnected first, so that it sends no more signals.
template <typename Pointer>
std::future<void> destroyInBackground(Pointer object) {
    if constexpr (std::is_base_of_v<QObject, std::decay_t<decltype(*object)>>) {
        object->disconnect();
        object->moveToThread(nullptr);
    }
    return Common::runInBackground([object = std::move(object)] {});
}

} // namespace Ostrel
