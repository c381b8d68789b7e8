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

constexpr auto answerTimeout = 10s;
constexpr auto livePatience = 2s;
/// Nobody has asked for the stream so long: it isn't wanted any more.
constexpr auto forgottenAfter = 10s;
/// Many cameras lock an account after a few wrong passwords.
constexpr auto restAfterRefusal = 60s;
constexpr auto keepAliveDistance = 5s;
/// Without a picture for so long, the camera is asked whether it still knows the stream.
constexpr auto usualSilence = 2s;
/// Then it is lost, whatever the camera says; unless that sends less than a picture in so long, which shows
/// when the stream is silent again after its renewal.
constexpr auto longestSilence = 10s, longestPatience = 60s;
/// Without any picture since the beginning.
constexpr auto firewallSilence = 5s;
constexpr char firewallProblem[] = "None of the camera's pictures has arrived yet. Unless it sends them "
                                   "seldom, a firewall or router may block them: allow UDP in both "
                                   "directions between this computer and the camera.";
constexpr auto renewalDistance = 5s;
constexpr auto farewellTime = 1s;
constexpr int defaultPort = 554;

/// The address and the port at which a camera is controlled.
std::pair<QHostAddress, std::uint16_t> controlAddress(const CameraUrl& url) {
    const QByteArray place = url.hostPart();
    const QList<QByteArray> parts = place.split(':');
    const QHostAddress address(QString::fromUtf8(parts.first()));
    const int port = parts.size() == 1 ? defaultPort : parts.last().toInt();
    if (address.protocol() != QAbstractSocket::IPv4Protocol || port <= 0 || port > 0xFFFF)
        Common::raise('"' + place.toStdString() + "\" is no numeric address of a camera.");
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
    /// One whose end the camera hasn't confirmed: it may go on sending.
    QByteArray formerSession;
    std::unique_ptr<Common::TcpSocket> connection;
    std::unique_ptr<SessionControl> control;
    std::unique_ptr<NetworkAxisRtsp> reception;
    /// As `SessionControl::renewStream` counts them.
    int parameterTrials = 0;

    ~Stream() { end(); }

    /// Tells the camera, when the connection is still there.
    void end() noexcept {
        reception.reset();
        if (control) {
            try {
                connection->finishBy(Clock::now() + farewellTime);
                control->teardownStream();
            } catch (...) {
                // It ends the stream itself when nobody keeps that alive, which may take minutes.
            }
            if (!control->session().isEmpty())
                formerSession = control->session();
        }
        control.reset();
        connection.reset();
    }
};

// What others ask for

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
    if (now - m_lastAsked > forgottenAfter)
        m_patienceEnd = now + livePatience;
    m_lastAsked = now;
    if ((m_phase == Phase::Idle || m_phase == Phase::Failed) && now >= m_nextAttempt) {
        m_phase = Phase::Starting;
        m_changed.notify_all();
    }
    if (!m_thread.joinable())
        m_thread = std::thread([this] { run(); });
}

void CameraSession::awaitStream(const Settings& settings, bool liveOnly) {
    std::unique_lock lock(m_mutex);
    // While other cameras were waited for: to try it again would take as long once more.
    const bool hasFailed = m_isFailureNew && m_phase == Phase::Failed && settings == m_settings;
    if (!hasFailed)
        beginLocked(settings);
    m_isUsed = true;
    const auto hasResult = [this] { return m_phase != Phase::Starting; };
    if (liveOnly)
        m_changed.wait_until(lock, m_patienceEnd, hasResult);
    else
        m_changed.wait(lock, hasResult);
    if (m_phase == Phase::Streaming)
        return;
    m_isUsed = m_isFailureNew = false;
    m_lastAsked = Clock::now();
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
    m_lastAsked = {}; // whoever asks again is as patient as at first
    m_phase = Phase::Idle;
    m_changed.notify_all();
}

bool CameraSession::isPasswordKept(const CameraUrl& url) const {
    const std::lock_guard lock(m_mutex);
    return url.password.isEmpty() ||
           (url.password == m_keptPassword && url.hostPart() == m_settings.url.hostPart() &&
            url.user == m_settings.url.user);
}

// The thread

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
    if (number == m_number && !m_isUsed && Clock::now() - m_lastAsked > forgottenAfter)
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

void CameraSession::fail(int number, const std::string& reason, Clock::duration rest) {
    const std::lock_guard lock(m_mutex);
    if (number != m_number)
        return;
    m_phase = Phase::Failed;
    m_failure = reason;
    m_isFailureNew = true;
    m_nextAttempt = Clock::now() + rest;
    m_changed.notify_all();
}

void CameraSession::serve(const Settings& settings, int number) {
    Stream stream;
    try {
        setUp(stream, settings, number);
    } catch (const AccessRefused& refusal) {
        return fail(number, refusal.message(), restAfterRefusal);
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

    stream.connection = std::make_unique<Common::TcpSocket>(address, controlPort, answerTimeout,
                                                            [this, number] { return isOver(number); });
    stream.control = std::make_unique<SessionControl>(url, *stream.connection);
    try {
        stream.control->describeAndSetup(port->number(), stream.formerSession);
    } catch (const AccessRefused&) {
        m_accepted.reset();
        throw;
    }
    if (!m_accepted || !(m_accepted->first == settings))
        m_parameterTrials = 1;
    stream.parameterTrials = m_parameterTrials;
    m_accepted.emplace(settings, url.password);
    stream.formerSession.clear();
    const RtspTransport& transport = stream.control->transport();
    const Rtp::StreamChoice choice(transport.source, transport.senderPort, port->listenTo(transport));
    port->openFirewalls();
    Rtp::Stream description = stream.control->stream();
    description.allKeyFrames = settings.allKeyFrames;
    stream.reception =
        std::make_unique<NetworkAxisRtsp>(std::move(port), description, choice, m_host, m_frames);
    stream.control->playStream();
}

QByteArray CameraSession::passwordFor(const Settings& settings) {
    return m_accepted && m_accepted->first == settings ? m_accepted->second : storedPassword(settings.url);
}

QByteArray CameraSession::storedPassword(const CameraUrl& url) {
    if (url.user.isEmpty())
        return {};
    const QByteArray kept = m_passwords.password(url.user, url.hostPart());
    if (url.password.isEmpty())
        return kept;
    try {
        if (url.password != kept)
            m_passwords.setPassword(url.user, url.hostPart(), url.password);
        const std::lock_guard lock(m_mutex);
        m_keptPassword = url.password;
    } catch (...) {
        m_host.tellProblem(DeviceDriver::currentProblem());
    }
    return url.password;
}

void CameraSession::watch(Stream& stream, const Settings& settings, int number) {
    Clock::time_point lastAsked;
    Clock::duration patience = longestSilence;
    int livelySeconds = 0;
    bool knewStream = false, hadPackets = false;
    const char* toldProblem = nullptr;
    while (pause(Clock::now() + 1s, number)) {
        const auto isSilentFor = [&](Clock::duration time) {
            return Clock::now() - stream.reception->lastPacketTime() > time;
        };
        hadPackets = hadPackets || stream.reception->hasPackets();
        // Later the camera itself is at fault.
        const bool isBlocked = !hadPackets && isSilentFor(firewallSilence);
        livelySeconds = isSilentFor(usualSilence) ? 0 : livelySeconds + 1;
        if (livelySeconds > 5)
            patience = longestSilence;
        bool isLost = isSilentFor(patience);
        if (isLost)
            patience = std::min<Clock::duration>(2 * patience, longestPatience);
        else if (Clock::now() - lastAsked >= (isSilentFor(usualSilence) ? usualSilence : keepAliveDistance)) {
            lastAsked = Clock::now();
            try {
                stream.control->renewStream(stream.parameterTrials);
                // Else we ourselves may have cut the answer off.
                if (m_parameterTrials == 1 && !isOver(number))
                    m_parameterTrials = stream.parameterTrials;
                knewStream = true;
            } catch (...) {
                // Some cameras refuse it always, and the stream goes on.
                isLost = knewStream && isSilentFor(usualSilence);
            }
        }
        if (isLost)
            renew(stream, settings, number);
        const char* const problem = isBlocked          ? firewallProblem
                                    : stream.reception ? stream.reception->problem()
                                                       : nullptr;
        if (problem && std::exchange(toldProblem, problem) != problem)
            m_host.tellProblem({problem});
    }
}

/// Sets a lost stream up again, as often as it takes.
void CameraSession::renew(Stream& stream, const Settings& settings, int number) {
    bool isTold = false;
    for (Clock::time_point next; pause(next, number);) {
        stream.end();
        next = Clock::now() + renewalDistance;
        DeviceDriver::Problem problem;
        try {
            return setUp(stream, settings, number);
        } catch (const AccessRefused& refusal) {
            next = Clock::now() + restAfterRefusal;
            problem.text = refusal.message();
        } catch (...) {
            problem = DeviceDriver::currentProblem();
        }
        if (!isOver(number) && !std::exchange(isTold, true))
            m_host.tellProblem({"The camera's pictures have stopped: " + problem.text});
    }
}
