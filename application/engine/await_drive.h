#pragma once

#include "common/system/ask_in_background.h"
#include "common/system/general_exception.h"

#include <QObject>
#include <QString>

#include <chrono>
#include <functional>
#include <optional>

// The main thread waits for no drive: it may sleep for ten seconds, or be gone for good. What has to ask one
// is done on a thread that nobody joins, and owns all that it uses: give it copies and shared pointers, never
// `this` or a reference.
//
// Events are served meanwhile. Whoever waits looks afterwards whether all is still as it was, and guards
// itself against being called a second time.

namespace Ostrel {

/// Raised when the work takes too long. It goes on by itself, and may still happen.
class GivenUp : public Common::GeneralException {
public:
    GivenUp(const QString& message, bool isWanted);
    /// By the user, who needn't be told.
    const bool isWanted;
};

using DriveLimit = std::optional<std::chrono::milliseconds>;

namespace AwaitDrive {

void serveEvents(const QString& what, const std::function<bool(std::chrono::milliseconds)>& isDone,
                 DriveLimit limit, bool isShown);

template <typename Work>
auto result(const QString& what, Work work, DriveLimit limit, bool isShown) {
    auto answer = Common::askInBackground(std::move(work));
    const auto isDone = [&](auto time) { return answer.wait_for(time) == std::future_status::ready; };
    serveEvents(what, isDone, limit, isShown);
    return answer.get();
}

} // namespace AwaitDrive

/// Does the work, which the user has asked for, and returns what it does. After half a second a window tells
/// what it is, as "Opening \"a.vl\"", with "Cancel". The limit is for what may happen with nobody there. Main
/// thread only.
template <typename Work>
auto awaitDrive(const QString& what, Work work, DriveLimit limit = {}) {
    return AwaitDrive::result(what, std::move(work), limit, true);
}

/// The same for what nobody has clicked for: no window tells it, and the user can go on with everything.
template <typename Work>
auto awaitDriveUnseen(const QString& what, Work work, std::chrono::milliseconds limit) {
    return AwaitDrive::result(what, std::move(work), limit, false);
}

/// Ends on another thread what may wait for a drive in its destructor, and tells when that is done. Takes a
/// shared or unique pointer: the last one, or whoever has that waits. Nobody hears of the object any more.
template <typename Pointer>
std::future<void> leaveToItself(Pointer object) {
    if constexpr (std::is_base_of_v<QObject, std::decay_t<decltype(*object)>>) {
        object->disconnect();
        object->moveToThread(nullptr);
    }
    return Common::askInBackground([object = std::move(object)] {});
}

} // namespace Ostrel
