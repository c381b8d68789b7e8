#pragma once

#include <QCoreApplication>
#include <QEventLoop>
#include <QThread>

#include <atomic>
#include <future>

/// Does what takes its time in a thread of its own while the main thread goes on serving its events,
/// without the user's input. Any other thread does it itself. Raises what `work` raises.
template <typename Work>
auto runProcessingEvents(Work work) {
    if (QThread::currentThread() != QCoreApplication::instance()->thread())
        return work();
    QEventLoop events;
    std::atomic<bool> isDone = false;
    auto result = std::async(std::launch::async, [&] {
        struct End {
            QEventLoop& events;
            std::atomic<bool>& isDone;
            ~End() {
                isDone = true;
                events.wakeUp();
            }
        } const end{events, isDone};
        return work();
    });
    while (!isDone)
        events.processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
    return result.get();
}
