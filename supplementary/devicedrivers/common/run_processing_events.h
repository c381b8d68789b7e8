#pragma once

#include <QCoreApplication>
#include <QEventLoop>
#include <QThread>

#include <atomic>
#include <future>

/// Runs `work` and returns its result. On the main thread, `work` runs on a new thread while the main thread
/// continues to process events, except for user input. On any other thread, `work` runs directly. Propagates
/// exceptions from `work`.
///
/// Drivers use this on the main thread whenever they may have to wait long for a camera, for example to find
/// it and to connect to it. Otherwise the pictures of all other cameras would freeze.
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
