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

/// The stream of one camera. Only the session's own thread communicates with the camera: it sets up the
/// stream, keeps it alive, and sets it up again when it is lost. Other threads don't wait for the camera,
/// except in `waitForStream` and in the destructor.
///
/// A session is in one of four phases:
/// - `Idle`: nobody needs the stream.
/// - `Starting`: the stream was requested, and the thread is setting it up.
/// - `Streaming`: the stream was set up. If it is lost, the thread sets it up again.
/// - `Failed`: the stream couldn't be set up. If `waitForStream` is called next, it only reports the reason.
///   Any other request tries again, but not until a minute after a password was rejected.
///
/// `end` returns to `Idle` from any phase. So does the thread if nobody has used or requested the stream for
/// ten seconds.
class CameraSession {
public:
    using Clock = std::chrono::steady_clock;

    struct Settings {
        /// Its password, if any, moves to the store.
        CameraUrl url{{}};
        /// Where the search for a free port begins.
        int firstPort = 0;
        bool allKeyFrames = false;
        /// Another one: the user has looked at the settings since.
        int revision = 0;

        bool operator==(const Settings& other) const;
    };

    explicit CameraSession(const DeviceDriver::Host& host) : m_host(host) {}
    /// Waits until the camera has heard of it, for a second at most.
    ~CameraSession();

    // From any thread

    /// Somebody will want the stream soon: its set-up begins, unless it has. It is given up when
    /// nobody asks again.
    void begin(const Settings& settings);
    /// Waits until the stream is set up. Throws an exception with the reason if there is no stream. For live
    /// pictures (`liveOnly`), this takes two seconds at most, and only once: as long as the camera doesn't
    /// respond, further calls don't wait.
    void waitForStream(const Settings& settings, bool liveOnly);
    /// The stream isn't needed any more.
    void end();

    /// Whether the URL's password lies in the store by now.
    bool isPasswordSaved(const CameraUrl& url) const;
    FrameQueue& frames() { return m_frames; }

private:
    enum class Phase { Idle, Starting, Streaming, Failed };
    /// A set-up stream.
    struct Stream;

    void beginLocked(const Settings& settings);
    void endLocked();

    // The thread
    void run();
    void serve(const Settings& settings, int number);
    void setUp(Stream& stream, const Settings& settings, int number);
    QByteArray passwordFor(const Settings& settings);
    QByteArray loadOrSavePassword(const CameraUrl& url);
    void watch(Stream& stream, const Settings& settings, int number);
    void restoreStream(Stream& stream, const Settings& settings, int number);
    /// Whether the stream isn't wanted any more.
    bool isOver(int number);
    /// False when it is over.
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
    /// With which each stream begins: 1 until the camera has taken or failed its first GET_PARAMETER, as long
    /// as the settings are the same. For the thread alone, too.
    int m_parameterTrials = 1;

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // Guarded by `m_mutex`.
    Phase m_phase = Phase::Idle;
    Settings m_settings;
    /// Counts the ends: what the thread began for an earlier number is over.
    int m_number = 0;
    bool m_isClosing = false;
    /// Somebody takes its frames, or waits for the set-up: then it doesn't matter when it was last asked for.
    bool m_isUsed = false;
    std::string m_failure;
    /// Nobody has heard of it since `begin`.
    bool m_isFailureNew = false;
    QByteArray m_savedPassword;
    /// The camera isn't asked before.
    Clock::time_point m_nextAttempt{};
    Clock::time_point m_lastRequestTime{};
    /// How long those wait who want live pictures.
    Clock::time_point m_liveStartDeadline{};
};
