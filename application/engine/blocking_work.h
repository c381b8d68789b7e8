#pragma once

#include "common/system/run_in_background.h"

#include <QObject>
#include <QString>

#include <chrono>
#include <functional>
#include <optional>

// The main thread waits for no drive: it may sleep for ten seconds, or be gone for good. What has to ask one
// is done on a thread that nobody joins, and owns all that it uses: give it copies and shared pointers, never
// `this` or a reference.
//
//   who waits                                         takes
//   the user has clicked, and needs the answer        runWithProgress
//   nobody has clicked, but the next step needs it    runWithTimeout
//   the answer may come late                          runInBackground, and a timer that looks for it
//   nobody: an object ends                            destroyInBackground
//   a recording that begins                           DestinationCheck, FileSink::tryConversions
//   a conversion filter                               FileContent
//   files that are being written                      a thread of their own, left behind by RecordingFinisher
//                                                     or ExportControl
//
// Events are served meanwhile. Whoever waits looks afterwards whether all is still as it was, and guards
// itself against being called a second time.

namespace Ostrel {

/// A sleeping disk answers by then. One that doesn't is gone.
constexpr std::chrono::seconds driveWakeUpTimeout(12);
/// The same for a drive that was just written to, once it is to let go of that.
constexpr std::chrono::seconds fileCloseTimeout(5);

namespace BlockingWork {

/// False when it was given up. Without `what` no window tells it.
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

/// Does the work, which the user has asked for, and returns what it does, or true. None, or false, when the
/// user gave up waiting: it goes on by itself, and may still happen. After half a second a window tells what
/// it is, as "Opening \"a.vl\"", with "Cancel". Main thread only.
template <typename Work>
[[nodiscard]] auto runWithProgress(const QString& what, Work work) {
    return BlockingWork::run(what, std::move(work), {});
}

/// The same for work that the user didn't ask for: no dialog is shown, the user can go on with everything,
/// and the work is abandoned after `timeout`.
template <typename Work>
[[nodiscard]] auto runWithTimeout(Work work, std::chrono::milliseconds timeout) {
    return BlockingWork::run({}, std::move(work), timeout);
}

/// Ends on another thread what may wait for a drive in its destructor, and tells when that is done. Takes a
/// shared or unique pointer: the last one, or whoever has that waits. Nobody hears of the object any more.
template <typename Pointer>
std::future<void> destroyInBackground(Pointer object) {
    if constexpr (std::is_base_of_v<QObject, std::decay_t<decltype(*object)>>) {
        object->disconnect();
        object->moveToThread(nullptr);
    }
    return Common::runInBackground([object = std::move(object)] {});
}

} // namespace Ostrel
