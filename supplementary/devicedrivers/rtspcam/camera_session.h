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

/// One camera's stream, from the set-up to its end. A thread of its own has the control connection, so
/// that nobody else waits for the camera unless he wants to.
///
/// It is in one of four phases. `Idle`: nobody wants the stream. `Starting`: somebody has asked for it, and
/// the thread sets it up. `Streaming`: it was set up, and is set up again whenever it is lost. `Failed`: it
/// couldn't be set up; once somebody has heard of that, the next who asks begins anew, after a refused
/// password not before a minute has passed. From each of them `end` leads back to `Idle`, as do ten seconds
/// in which nobody used the stream or asked for it.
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
    /// Waits for the stream; raises the reason when there is none. For live pictures it takes two
    /// seconds at most, and no time after that while the camera stays silent.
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
    /// What the camera has accepted, and for which settings: the keyring may be locked when it is asked
    /// again. For the thread alone.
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
