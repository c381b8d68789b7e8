#pragma once

#include <QString>
#include <QTimer>

#include <functional>
#include <future>

/// Searches for a missing camera every 2 s, and connects to it once it is found. The search runs on a
/// separate thread, everything else on the main thread.
class MissingCameraSearch {
public:
    struct Owner {
        /// Returns the identifier of the missing camera, or an empty string if no camera is missing.
        std::function<QString()> missingCamera;
        /// Returns true if the camera was found. Must be thread-safe.
        std::function<bool(const QString& identifier)> findCamera;
        /// Returns false if the camera couldn't be connected this time.
        std::function<bool()> connectCamera;
    };

    explicit MissingCameraSearch(Owner owner);
    /// Waits until a running search has ended.
    ~MissingCameraSearch();

    void start() { m_timer.start(); }
    void stop();

private:
    void look();
    void takeResult(const QString& identifier);

    const Owner m_owner;
    QTimer m_timer;
    std::future<bool> m_search;
};
