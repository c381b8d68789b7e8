#include "supplementary/devicedrivers/rtspcam/camera_session.h"

#include "common/system/raise.h"
#include "supplementary/devicedrivers/rtspcam/network_axis_rtsp.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/session_control.h"

#include <algorithm>
#include <memory>
#include <tuple>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr auto operationTimeout = 10s;
constexpr auto liveStartTimeout = 2s;
/// A stream that hasn't been used or requested for this long is ended.
constexpr auto unusedStreamTimeout = 10s;
/// How long to wait after a wrong password, because many cameras lock an account after a few of them.
constexpr auto accessDeniedRetryDelay = 60s;
constexpr auto keepAliveInterval = 5s;
/// If no pictures arrive for this long, the session checks whether the camera still knows the stream.
constexpr auto streamCheckTimeout = 2s;
/// If no pictures arrive for this long, the stream is set up again, even if the camera still knows it. If the
/// pictures stop again afterwards, the camera may just send them rarely. The timeout is therefore doubled
/// each time, up to the maximum, until pictures arrive steadily again.
constexpr auto initialLossTimeout = 10s, maxLossTimeout = 60s;
/// If not a single picture has arrived after this time, a firewall may be blocking them.
constexpr auto firewallTimeout = 5s;
constexpr char firewallProblem[] = "None of the camera's pictures has arrived yet. Unless it sends them "
                                   "seldom, a firewall or router may block them: allow UDP in both "
                                   "directions between this computer and the camera.";
constexpr auto restoreInterval = 5s;
constexpr auto teardownTimeout = 1s;
constexpr int defaultPort = 554;

/// Returns the address and the port at which a camera is controlled.
std::pair<QHostAddress, std::uint16_t> controlAddress(const CameraUrl& url) {
    const QByteArray hostAndPort = url.hostAndPort();
    const QList<QByteArray> parts = hostAndPort.split(':');
    const QHostAddress address(QString::fromUtf8(parts.first()));
    const int port = parts.size() == 1 ? defaultPort : parts.last().toInt();
    if (address.protocol() != QAbstractSocket::IPv4Protocol || port <= 0 || port > 0xFFFF)
        Common::raise('"' + hostAndPort.toStdString() + "\" is no numeric address of a camera.");
    return {address, std::uint16_t(port)};
}

} // namespace

bool CameraSession::Settings::operator==(const Settings& other) const {
    const auto all = [](const Settings& s) {
        return std::tie(s.url.url, s.url.user, s.url.password, s.firstPort, s.allKeyFrames, s.revision);
    };
    return all(*this) == all(other);
}

struct CameraSession::Stream {
    /// A previous session whose end the camera hasn't confirmed. The camera may still be sending that stream.
    QByteArray previousSession;
    std::unique_ptr<Common::TcpSocket> connection;
    std::unique_ptr<SessionControl> control;
    std::unique_ptr<NetworkAxisRtsp> reception;
    /// The counter of `SessionControl::renewStream`.
    int parameterTrials = 0;

    ~Stream() { end(); }

    /// Ends the stream, and notifies the camera if the connection still exists.
    void end() noexcept {
        reception.reset();
        if (control) {
            try {
                connection->setFinalDeadline(Clock::now() + teardownTimeout);
                control->teardownStream();
            } catch (...) {
                // The camera ends the stream itself when it is no longer kept alive, but this may take
                // minutes.
            }
            if (!control->session().isEmpty())
                previousSession = control->session();
        }
        control.reset();
        connection.reset();
    }
};

// Functions for other threads

CameraSession::~CameraSession() {
    {
        const std::lock_guard lock(m_mutex);
        m_isClosing = true;
        endLocked();
    }
    m_passwords.cancel();
    if (m_thread.joinable())
        m_thread.join();
}

void CameraSession::begin(const Settings& settings) {
    const std::lock_guard lock(m_mutex);
    m_isFailureNew = false;
    beginLocked(settings);
}

void CameraSession::beginLocked(const Settings& settings) {
    const auto now = Clock::now();
    if (!(settings == m_settings)) {
        endLocked();
        m_settings = settings;
        m_failure.clear();
        m_nextAttempt = {};
    }
    if (now - m_lastRequestTime > unusedStreamTimeout)
        m_liveStartDeadline = now + liveStartTimeout;
    m_lastRequestTime = now;
    if ((m_phase == Phase::Idle || m_phase == Phase::Failed) && now >= m_nextAttempt) {
        m_phase = Phase::Starting;
        m_changed.notify_all();
    }
    if (!m_thread.joinable())
        m_thread = std::thread([this] { run(); });
}

void CameraSession::waitForStream(const Settings& settings, bool liveOnly) {
    std::unique_lock lock(m_mutex);
    // The stream may have failed while the host was waiting for other cameras. Don't try again now, because
    // that could take as long again.
    const bool hasFailed = m_isFailureNew && m_phase == Phase::Failed && settings == m_settings;
    if (!hasFailed)
        beginLocked(settings);
    m_isUsed = true;
    const auto hasResult = [this] { return m_phase != Phase::Starting; };
    if (liveOnly)
        m_changed.wait_until(lock, m_liveStartDeadline, hasResult);
    else
        m_changed.wait(lock, hasResult);
    if (m_phase == Phase::Streaming)
        return;
    m_isUsed = m_isFailureNew = false;
    m_lastRequestTime = Clock::now();
    const std::string reason = m_failure.empty() ? "the camera has not answered yet" : m_failure;
    Common::raise("Streaming failed to start: " + reason);
}

void CameraSession::end() {
    const std::lock_guard lock(m_mutex);
    endLocked();
}

void CameraSession::endLocked() {
    ++m_number;
    m_isUsed = false;
    m_lastRequestTime = {}; // the next start of live pictures has its full timeout again
    m_phase = Phase::Idle;
    m_changed.notify_all();
}

bool CameraSession::isPasswordSaved(const CameraUrl& url) const {
    const std::lock_guard lock(m_mutex);
    return url.password.isEmpty() ||
           (url.password == m_savedPassword && url.hostAndPort() == m_settings.url.hostAndPort() &&
            url.user == m_settings.url.user);
}

// The session's thread

void CameraSession::run() {
    std::unique_lock lock(m_mutex);
    for (;;) {
        m_changed.wait(lock, [this] { return m_isClosing || m_phase == Phase::Starting; });
        if (m_isClosing)
            return;
        const Settings settings = m_settings;
        const int number = m_number;
        lock.unlock();
        m_frames.clear();
        serve(settings, number);
        lock.lock();
    }
}

bool CameraSession::isOver(int number) {
    const std::lock_guard lock(m_mutex);
    if (number == m_number && !m_isUsed && Clock::now() - m_lastRequestTime > unusedStreamTimeout)
        endLocked();
    return number != m_number;
}

bool CameraSession::pause(Clock::time_point end, int number) {
    {
        std::unique_lock lock(m_mutex);
        m_changed.wait_until(lock, end, [&] { return number != m_number; });
    }
    return !isOver(number);
}

void CameraSession::fail(int number, const std::string& reason, Clock::duration retryDelay) {
    const std::lock_guard lock(m_mutex);
    if (number != m_number)
        return;
    m_phase = Phase::Failed;
    m_failure = reason;
    m_isFailureNew = true;
    m_nextAttempt = Clock::now() + retryDelay;
    m_changed.notify_all();
}

void CameraSession::serve(const Settings& settings, int number) {
    Stream stream;
    try {
        setUp(stream, settings, number);
    } catch (const AccessDenied& error) {
        return fail(number, error.message(), accessDeniedRetryDelay);
    } catch (...) {
        return fail(number, Common::currentExceptionText(), {});
    }
    {
        const std::lock_guard lock(m_mutex);
        if (number != m_number)
            return;
        m_phase = Phase::Streaming;
        m_failure.clear();
        m_changed.notify_all();
    }
    watch(stream, settings, number);
}

void CameraSession::setUp(Stream& stream, const Settings& settings, int number) {
    const auto [address, controlPort] = controlAddress(settings.url);
    auto port = std::make_unique<StreamPort>(settings.firstPort);
    CameraUrl url = settings.url;
    url.password = passwordFor(settings);

    stream.connection = std::make_unique<Common::TcpSocket>(address, controlPort, operationTimeout,
                                                            [this, number] { return isOver(number); });
    stream.control = std::make_unique<SessionControl>(url, *stream.connection);
    try {
        stream.control->describeAndSetup(port->number(), stream.previousSession);
    } catch (const AccessDenied&) {
        m_accepted.reset();
        throw;
    }
    if (!m_accepted || !(m_accepted->first == settings))
        m_parameterTrials = 1;
    stream.parameterTrials = m_parameterTrials;
    m_accepted.emplace(settings, url.password);
    stream.previousSession.clear();
    const RtspTransport& transport = stream.control->transport();
    const Rtp::SenderFilter choice(transport.ssrc, transport.serverPort, port->listenTo(transport));
    port->openFirewalls();
    Rtp::StreamDescription description = stream.control->stream();
    description.allKeyFrames = settings.allKeyFrames;
    stream.reception =
        std::make_unique<NetworkAxisRtsp>(std::move(port), description, choice, m_host, m_frames);
    stream.control->playStream();
}

QByteArray CameraSession::passwordFor(const Settings& settings) {
    return m_accepted && m_accepted->first == settings ? m_accepted->second
                                                       : loadOrSavePassword(settings.url);
}

QByteArray CameraSession::loadOrSavePassword(const CameraUrl& url) {
    if (url.user.isEmpty())
        return {};
    const QByteArray savedPassword = m_passwords.password(url.user, url.hostAndPort());
    if (url.password.isEmpty())
        return savedPassword;
    try {
        if (url.password != savedPassword)
            m_passwords.setPassword(url.user, url.hostAndPort(), url.password);
        const std::lock_guard lock(m_mutex);
        m_savedPassword = url.password;
    } catch (...) {
        m_host.reportProblem(DeviceDriver::problemFromException());
    }
    return url.password;
}

void CameraSession::watch(Stream& stream, const Settings& settings, int number) {
    Clock::time_point lastKeepAlive;
    Clock::duration lossTimeout = initialLossTimeout;
    int secondsWithPackets = 0;
    bool hasAcceptedKeepAlive = false, hadPackets = false;
    const char* reportedProblem = nullptr;
    while (pause(Clock::now() + 1s, number)) {
        const auto hasNoPacketsFor = [&](Clock::duration time) {
            return Clock::now() - stream.reception->lastPacketTime() > time;
        };
        hadPackets = hadPackets || stream.reception->hasPackets();
        // If packets have arrived before, the problem isn't a firewall, but the camera itself.
        const bool isBlocked = !hadPackets && hasNoPacketsFor(firewallTimeout);
        secondsWithPackets = hasNoPacketsFor(streamCheckTimeout) ? 0 : secondsWithPackets + 1;
        if (secondsWithPackets > 5)
            lossTimeout = initialLossTimeout;
        bool isStreamLost = hasNoPacketsFor(lossTimeout);
        if (isStreamLost)
            lossTimeout = std::min<Clock::duration>(2 * lossTimeout, maxLossTimeout);
        else if (Clock::now() - lastKeepAlive >=
                 (hasNoPacketsFor(streamCheckTimeout) ? streamCheckTimeout : keepAliveInterval)) {
            lastKeepAlive = Clock::now();
            try {
                stream.control->renewStream(stream.parameterTrials);
                // Ignore the result if the stream was ended, because that may have interrupted the request.
                if (m_parameterTrials == 1 && !isOver(number))
                    m_parameterTrials = stream.parameterTrials;
                hasAcceptedKeepAlive = true;
            } catch (...) {
                // Some cameras always reject this request, but continue the stream.
                isStreamLost = hasAcceptedKeepAlive && hasNoPacketsFor(streamCheckTimeout);
            }
        }
        if (isStreamLost)
            restoreStream(stream, settings, number);
        const char* const problem = isBlocked          ? firewallProblem
                                    : stream.reception ? stream.reception->problem()
                                                       : nullptr;
        if (problem && std::exchange(reportedProblem, problem) != problem)
            m_host.reportProblem({problem});
    }
}

/// Sets up a lost stream again. Tries until it succeeds or the stream is no longer needed.
void CameraSession::restoreStream(Stream& stream, const Settings& settings, int number) {
    bool isReported = false;
    for (Clock::time_point next; pause(next, number);) {
        stream.end();
        next = Clock::now() + restoreInterval;
        DeviceDriver::Problem problem;
        try {
            return setUp(stream, settings, number);
        } catch (const AccessDenied& error) {
            next = Clock::now() + accessDeniedRetryDelay;
            problem.text = error.message();
        } catch (...) {
            problem = DeviceDriver::problemFromException();
        }
        if (!isOver(number) && !std::exchange(isReported, true))
            m_host.reportProblem({"The camera's pictures have stopped: " + problem.text});
    }
}
