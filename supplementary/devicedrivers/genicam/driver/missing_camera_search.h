#pragma once

#include <QString>
#include <QTimer>

#include <functional>
#include <future>

/// Looks every 2 s for the camera that should be there, while it isn't, and has it connected once it
/// is found. It looks in a thread of its own; all else happens in the main thread.
class MissingCameraSearch {
public:
    struct Owner {
        /// Its identifier; empty while none is missing.
        std::function<QString()> missingCamera;
        /// False: it isn't there. From any thread.
        std::function<bool(const QString& identifier)> findCamera;
        /// False: not this time.
        std::function<bool()> connectCamera;
    };

    explicit MissingCameraSearch(Owner owner);
    /// Waits for the end of a search.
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
