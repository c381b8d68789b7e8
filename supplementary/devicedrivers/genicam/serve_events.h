#pragma once

#include <QCoreApplication>
#include <QEventLoop>
#include <QThread>

#include <future>

/// Does what takes its time in a thread of its own while the main thread goes on serving its events,
/// without the user's input. Any other thread does it itself. Raises what `work` raises.
template <typename Work>
auto awaitServingEvents(Work work) {
    if (QThread::currentThread() != QCoreApplication::instance()->thread())
        return work();
    QEventLoop events;
    auto result = std::async(std::launch::async, [&] {
        struct Waker {
            QEventLoop& events;
            ~Waker() { QMetaObject::invokeMethod(&events, &QEventLoop::quit, Qt::QueuedConnection); }
        } const waker{events};
        return work();
    });
    events.exec(QEventLoop::ExcludeUserInputEvents);
    return result.get();
}
