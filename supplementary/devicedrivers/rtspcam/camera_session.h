#pragma once

#include "supplementary/devicedrivers/common/host.h"
#include "supplementary/devicedrivers/rtspcam/camera_url.h"
#include "supplementary/devicedrivers/rtspcam/frame_queue.h"
#include "supplementary/devicedrivers/rtspcam/password_store.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/tcp_socket.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>

class SessionControl;
class NetworkAxisRtsp;

/// The stream of one camera. Only the session's own thread uses the control connection to the camera: it sets
/// up the stream, keeps it alive, and sets it up again when it is lost. Other threads don't wait for the
/// camera, except in `waitForStream` and in the destructor.
///
/// A session is in one of four phases:
/// - `Idle`: the stream isn't needed.
/// - `Starting`: the stream was requested, and the thread is setting it up.
/// - `Streaming`: the stream was set up. If it is lost, the thread sets it up again.
/// - `Failed`: the stream couldn't be set up. If `waitForStream` is called next, it only reports the reason.
///   Any other request tries again, but not until a minute after a password was rejected.
///
/// `end` returns to `Idle` from any phase. While starting or streaming, the thread does the same if the
/// stream wasn't used or requested for ten seconds.
class CameraSession {
public:
    using Clock = std::chrono::steady_clock;

    struct Settings {
        /// If it contains a password, the session saves that in the password store.
        CameraUrl url{{}};
        /// The first port to try for receiving the stream.
        int firstPort = 0;
        bool allKeyFrames = false;
        /// Incremented each time the user confirms the settings. The camera is then tried again, even if they
        /// are unchanged.
        int revision = 0;

        bool operator==(const Settings& other) const;
    };

    explicit CameraSession(const DeviceDriver::Host& host) : m_host(host) {}
    /// Waits until the camera has confirmed the end of the stream, for up to a second.
    ~CameraSession();

    // Thread-safe

    /// Starts setting up the stream, unless that has already begun. Call this if the stream will be needed
    /// soon. If it isn't requested again, the session ends it.
    void begin(const Settings& settings);
    /// Waits until the stream is set up. Throws an exception with the reason if there is no stream. For live
    /// pictures (`liveOnly`), this takes two seconds at most, and only once: as long as the camera doesn't
    /// respond, further calls don't wait.
    void waitForStream(const Settings& settings, bool liveOnly);
    /// Ends the stream, because it is no longer needed.
    void end();

    /// Returns true if the URL's password is in the password store, or if the URL has none.
    bool isPasswordSaved(const CameraUrl& url) const;
    FrameQueue& frames() { return m_frames; }

private:
    enum class Phase { Idle, Starting, Streaming, Failed };
    /// A stream that has been set up.
    struct Stream;

    void beginLocked(const Settings& settings);
    void endLocked();

    // Called on the session's thread
    void run();
    void serve(const Settings& settings, int number);
    void setUp(Stream& stream, const Settings& settings, int number);
    QByteArray passwordFor(const Settings& settings);
    QByteArray loadOrSavePassword(const CameraUrl& url);
    void watch(Stream& stream, const Settings& settings, int number);
    void restoreStream(Stream& stream, const Settings& settings, int number);
    /// Returns true if the stream is no longer needed.
    bool isOver(int number);
    /// Waits until `end`. Returns false if the stream is no longer needed.
    bool pause(Clock::time_point end, int number);
    void fail(int number, const std::string& reason, Clock::duration retryDelay);

    const DeviceDriver::Host& m_host;
    FrameQueue m_frames;
    PasswordStore m_passwords;
    std::thread m_thread;
    /// The password that the camera accepted last, with the settings that were used. It is kept here because
    /// the keyring may be locked when a lost stream has to be set up again. Used only by the session's
    /// thread.
    std::optional<std::pair<Settings, QByteArray>> m_accepted;
    /// The counter for `SessionControl::renewStream` with which each stream begins. It is 1 until the camera
    /// has accepted or rejected a GET_PARAMETER request, and again after the settings have changed. Used only
    /// by the session's thread.
    int m_parameterTrials = 1;

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Protected by `m_mutex`.
    Phase m_phase = Phase::Idle;
    Settings m_settings;
    /// Incremented each time the stream is ended. If the number has changed, the thread stops working on the
    /// stream.
    int m_number = 0;
    bool m_isClosing = false;
    /// True while the host receives frames or waits for the stream. As long as this is true, the stream isn't
    /// ended for lack of requests.
    bool m_isUsed = false;
    std::string m_failure;
    /// True if the stream has failed since `begin`, and `waitForStream` hasn't reported this yet.
    bool m_isFailureNew = false;
    QByteArray m_savedPassword;
    /// Don't connect to the camera before this time.
    Clock::time_point m_nextAttempt{};
    Clock::time_point m_lastRequestTime{};
    /// When `waitForStream` stops waiting for live pictures.
    Clock::time_point m_liveStartDeadline{};
};
