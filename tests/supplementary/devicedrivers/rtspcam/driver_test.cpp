/*
 * Runs the RTSP camera driver through `StreamingDevice` against cameras on the local computer.
 * `TestNetworkCamera` sends real streams, while `ScriptedCamera` answers the requests with texts
 * chosen by a test, which may then send its own packets to the port that the driver asked for. The
 * usual path is to make a configuration from a URL, open a device, call `prepareRecord`, fetch
 * frames with `recordFrame` and finish with `endRecord`. Several tests rely on the exact number
 * and order of the requests, or on time limits, so a change in either can break them.
 */
#include "application/engine/hosting/streaming_device.h"
#include "interfaces/compressed_frame.h"
#include "supplementary/devicedrivers/rtspcam/camera_config.h"
#include "supplementary/devicedrivers/rtspcam/password_store.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/session_control.h"
#include "tests/log_lines.h"
#include "tests/network_camera.h"
#include "tests/supplementary/devicedrivers/rtspcam/reception/sent_packets.h"
#include "tests/supplementary/devicedrivers/rtspcam/scripted_camera.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QNetworkDatagram>
#include <QUdpSocket>

#include <algorithm>
#include <cstring>
#include <memory>
#include <set>

#include <sys/socket.h>

using namespace testing;
using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;

/// Uses the driver in the program's host.
class NetworkCameraDriverTest : public Test {
protected:
    using DeviceHandle = std::unique_ptr<StreamingDevice>;

    // `take` returns the lines since the last call and removes them, so each check sees only new
    // messages.
    LogLines messages;

    static IpCameraConfig configFor(const QByteArray& url) {
        IpCameraConfig config;
        const CameraUrl parts(url);
        // The copy below must come after this call, as it replaces the stored URL with the
        // complete one. The URL and its final zero must fit into the field.
        config.setUrl(parts);
        // Older programs stored the URL with the password.
        std::strcpy(config.url, url);
        return config;
    }
    static DeviceHandle open(const IpCameraConfig& config, int number = 0) {
        StreamingDeviceInfo info{};
        // The configuration reaches the driver only through this copy. The separate configuration
        // argument of the device stays null.
        std::memcpy(info.hostConfigCopy, &config, sizeof config);
        return std::make_unique<StreamingDevice>("Gate", "rtspcam.dll", nullptr, number, "", nullptr, false,
                                                 &info, 0);
    }
    // The stream port depends on the number: the tests below expect device 5 at port 57005 and
    // device 40 at 57040. Devices that are open together therefore get different numbers.
    static DeviceHandle open(const QByteArray& url, int number = 0) { return open(configFor(url), number); }

    /// Returns nothing if no frame arrives within ten seconds.
    static std::optional<CompressedFrame> nextRecord(StreamingDevice& device, Common::FrameHandle& frame) {
        // The caller gets the buffer in `frame`, too, and can compare its size and bytes with the
        // parsed record.
        const auto end = Clock::now() + 10s;
        do
            frame = device.recordFrame(false);
        while (!frame && Clock::now() < end);
        if (!frame)
            return {};
        return CompressedFrame::read({frame->getBuffer()->getData(), frame->getBuffer()->getSize()});
    }
    // The size of `record` on entry is the space that the driver may fill. Afterwards it is the
    // size that the driver reported, which stays 0 if the driver sets none. A caller must
    // therefore enlarge the vector again before the next call.
    static int cachedRecord(StreamingDevice& device, std::uint64_t number,
                            std::vector<std::uint8_t>& record) {
        std::uint64_t size = 0;
        const int result = device.generalControl(
            1, {1542, DeviceDriver::Argument(number), DeviceDriver::Argument(record.size()), 0,
                DeviceDriver::Argument(record.data()), DeviceDriver::Argument(&size)});
        record.resize(size);
        return result;
    }
};

TEST_F(NetworkCameraDriverTest, DeliversFramesAsCompressedByTheCamera) {
    const struct {
        QStringList options;
        // The password contains an @, the character that also separates the user from the host in
        // a URL.
        QByteArray user;
        CompressedFrame::Codec codec;
    } cases[] = {
        {{}, "", CompressedFrame::Codec::H264},
        {{"--payloader", "aggregate-mode=zero-latency"}, "", CompressedFrame::Codec::H264},
        {{"--password", "pw@1", "--authentication", "basic"}, "viewer:pw@1", CompressedFrame::Codec::H264},
        {{"--password", "pw@1", "--codec", "jpeg"}, "viewer:pw@1", CompressedFrame::Codec::Jpeg},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options.join(' ').toStdString());
        const TestNetworkCamera camera(c.options);
        const DeviceHandle device = open(camera.url(c.user));
        // The filter is the same for JPEG, because it is asked for before the stream has started.
        EXPECT_EQ(device->defaultConversionFilters(), QStringList("h264cvt"));
        ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
        for (std::uint64_t number = 0; number < 60; ++number) {
            Common::FrameHandle frame;
            const auto record = nextRecord(*device, frame);
            ASSERT_TRUE(record);
            // The counter begins at 0 with each new device and has no gaps, so a lost frame would
            // show here.
            EXPECT_EQ(record->counter, number);
            EXPECT_EQ(record->codec, c.codec);
            EXPECT_EQ(record->recordSize(), frame->getBuffer()->getSize());
            // Only the first frame has to be a key frame, since decoding can't begin without one.
            EXPECT_TRUE(record->isKeyFrame || number != 0);
            // H.264 key frames carry the sequence parameters and other frames don't. JPEG has
            // none, so there the list must be empty for key frames as well.
            EXPECT_EQ(record->sequenceParameters.empty(),
                      !record->isKeyFrame || c.codec == CompressedFrame::Codec::Jpeg);
        }

        // The password is in the password store now.
        EXPECT_THAT(std::string(reinterpret_cast<char*>(device->config()->getData()), 4096),
                    Not(HasSubstr("pw@1")));
        device->endRecord();
    }
}

TEST_F(NetworkCameraDriverTest, CachesTheConfiguredNumberOfFrames) {
    const TestNetworkCamera camera;
    IpCameraConfig config = configFor(camera.url());
    config.cachedFrames = 3;
    const DeviceHandle device = open(config);
    // With 0 as the first argument, the driver only tells whether it knows the command. The 1 in
    // `cachedRecord` executes it.
    EXPECT_EQ(device->generalControl(0, {1542}), 1);
    EXPECT_EQ(device->generalControl(0, {1541}), 0);
    ASSERT_TRUE(device->prepareRecord(false));
    Common::FrameHandle frame;
    // These are the frames 0 to 4. With room for three, the cache then holds 2, 3 and 4, and frame
    // 1 has just been dropped.
    for (int i = 0; i < 5; ++i)
        ASSERT_TRUE(nextRecord(*device, frame));

    std::vector<std::uint8_t> record(1'000'000);
    EXPECT_EQ(cachedRecord(*device, 1, record), 0);
    // The oldest and the newest frame in the cache.
    for (const int number : {2, 4}) {
        record.resize(1'000'000);
        ASSERT_EQ(cachedRecord(*device, number, record), 1) << number;
        EXPECT_EQ(CompressedFrame::read(record)->counter, std::uint64_t(number));
    }
    // Both sides are frame 4: `record` comes from the last round of the loop, `frame` from the
    // last call of `nextRecord`.
    EXPECT_TRUE(std::equal(record.begin(), record.end(), frame->getBuffer()->getData()));
    // One byte less than frame 4 needs. The driver must refuse instead of copying a part.
    record.resize(frame->getBuffer()->getSize() - 1);
    EXPECT_EQ(cachedRecord(*device, 4, record), 0) << "it writes behind the end";
    // Frame 5 has not been delivered yet. The largest number would wrap around to 0 if the driver
    // added 1 to it.
    for (const std::uint64_t number : {5ul, 0xFFFFFFFFFFFFFFFFul}) {
        record.resize(1'000'000);
        EXPECT_EQ(cachedRecord(*device, number, record), 0) << number;
    }
}

TEST_F(NetworkCameraDriverTest, FindsAFreeStreamPort) {
    // This takes the port that belongs to device 5, so that device has to move to another one.
    // Device 6 is opened beside it to show that the two don't get in each other's way.
    QUdpSocket taken;
    // This may fail if another test's camera is using the port. That has the same effect.
    taken.bind(57005);
    const TestNetworkCamera cameras[2];
    const DeviceHandle devices[] = {open(cameras[0].url(), 5), open(cameras[1].url(), 6)};
    for (const DeviceHandle& device : devices)
        ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    Common::FrameHandle frame;
    for (const DeviceHandle& device : devices)
        EXPECT_TRUE(nextRecord(*device, frame));
}

TEST_F(NetworkCameraDriverTest, KeepsTheSessionsOfManyCamerasAlive) {
    constexpr int count = 4;
    const TestNetworkCamera cameras({"--streams", QString::number(count), "--expiry", "7"});
    std::vector<DeviceHandle> devices;
    // Each stream has its own URL, which ends with its number.
    for (int i = 0; i < count; ++i)
        devices.push_back(open(cameras.url() + QByteArray::number(i), i));
    // All devices are told first, so that they can connect at the same time. Otherwise the
    // sessions opened first would wait unused while the others start.
    for (const DeviceHandle& device : devices)
        device->notify(DeviceDriver::BeforeLiveAcquisition);
    for (const DeviceHandle& device : devices)
        ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
    // Twelve seconds are longer than a session lives without being renewed. Each call must deliver
    // a frame, so a single ended session makes the test fail.
    const auto begin = Clock::now();
    Common::FrameHandle frame;
    // The server ends unused sessions after eight seconds.
    while (Clock::now() - begin < 12s)
        for (const DeviceHandle& device : devices)
            ASSERT_TRUE(device->recordFrame(false));
}

TEST_F(NetworkCameraDriverTest, IgnoresAnOlderStreamToTheSamePort) {
    // The port that a device with this number uses, here 57040. The older stream must go to
    // exactly this port.
    constexpr int number = 40, port = 57000 + number;
    // Simulate a program that was killed. Its camera continues to send to the port.
    const TestNetworkCamera older({"--size", "320x240"}), camera;
    // The connection stays open until the end of the test, and the older camera keeps sending
    // during that time.
    Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(older.port()), 10s,
                                 [] { return false; });
    SessionControl control(CameraUrl(older.url()), connection);
    control.describeAndSetup(port);
    // If the camera had been given another port, the streams wouldn't meet and the test would
    // prove nothing.
    ASSERT_EQ(control.transport().clientPort, port);
    control.playStream();

    const DeviceHandle device = open(camera.url(), number);
    ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
    const auto begin = Clock::now();
    std::set<std::string> parameters;
    Common::FrameHandle frame;
    int count = 0;
    for (; Clock::now() - begin < 5s; ++count) {
        const auto record = nextRecord(*device, frame);
        ASSERT_TRUE(record);
        // The older camera has another picture size and so other parameters. If its frames got
        // through, the set would grow beyond two.
        if (record->isKeyFrame)
            parameters.emplace(record->sequenceParameters.begin(), record->sequenceParameters.end());
    }
    EXPECT_LE(parameters.size(), 2u) << "more than as described and as sent";
    // At 25 frames per second, five seconds give about 125 frames, and 40 more are tolerated. Two
    // mixed streams would give about 250, far above the limit of 165.
    EXPECT_LT(count, 5 * 25 + 40);
}

TEST_F(NetworkCameraDriverTest, DoesNotRetryAfterWrongCredentials) {
    ScriptedCamera camera([](const QByteArray&) {
        return QByteArray("RTSP/1.0 401 Unauthorized\r\nWWW-Authenticate: Basic realm=\"x\"\r\n\r\n");
    });
    const DeviceHandle device = open(camera.url("viewer:wrong"));
    // The middle start is for live pictures and the others are for recording. The result must be
    // the same.
    for (int i = 0; i < 3; ++i) {
        EXPECT_FALSE(device->prepareRecord(i == 1));
        EXPECT_EQ(device->errorString(),
                  "Unable to start streaming: Streaming failed to start: wrong user name or password");
    }
    // This is the total of all three starts. The second and third must fail without asking the
    // camera again, as repeated wrong logins can lock an account at some cameras.
    EXPECT_EQ(camera.requests().size(), 2u);
}

TEST_F(NetworkCameraDriverTest, TriesARejectingCameraOnlyOncePerStart) {
    const ScriptedCamera camera([](const QByteArray&) { return QByteArray("RTSP/1.0 503 Busy\r\n\r\n"); });
    const DeviceHandle device = open(camera.url());
    // The driver begins to connect here, before `prepareRecord` is called.
    device->notify(DeviceDriver::BeforeLiveAcquisition);
    // In the meantime, the host would wait for other cameras.
    ASSERT_TRUE(waitFor([&] { return camera.requests().size() == 2; }));
    // Leaves time for unwanted further requests, which would otherwise be missed by the count
    // below.
    std::this_thread::sleep_for(100ms);
    // This only collects the result of the attempt that began with the notification, so the count
    // stays at 2.
    EXPECT_FALSE(device->prepareRecord(false));
    EXPECT_EQ(camera.requests().size(), 2u);
    // Without a new notification, this call makes its own attempt, which adds two requests.
    EXPECT_FALSE(device->prepareRecord(false));
    EXPECT_EQ(camera.requests().size(), 4u);
}

/// An address where connections are neither accepted nor rejected, as with a camera that is turned off.
class UnreachableCamera {
public:
    UnreachableCamera() {
        m_server.setMaxPendingConnections(0);
        m_server.listen(QHostAddress::LocalHost);
        // Connections are never accepted, so the queue is soon full.
        listen(int(m_server.socketDescriptor()), 0);
        // The connections that still fit into the queue succeed, and the others give up after 100
        // ms. It doesn't matter which, so the result is ignored. The constructor takes about 300
        // ms at most.
        for (QTcpSocket& waiting : m_waiting) {
            waiting.connectToHost(QHostAddress::LocalHost, m_server.serverPort());
            waiting.waitForConnected(100);
        }
    }
    QByteArray url() const { return "rtsp://127.0.0.1:" + QByteArray::number(m_server.serverPort()); }

private:
    QTcpServer m_server;
    // These are members so that the connections stay open, and the queue stays full, as long as
    // the object exists.
    QTcpSocket m_waiting[3];
};

TEST_F(NetworkCameraDriverTest, WaitsOnlyOnceForAnUnresponsiveCamera) {
    const ScriptedCamera unresponsive([](const QByteArray&) { return QByteArray(); });
    const UnreachableCamera unreachable;
    for (const QByteArray& url : {unresponsive.url(), unreachable.url()}) {
        DeviceHandle device = open(url);
        // Returns the duration in seconds.
        const auto timeOf = [](const auto& action) {
            const auto begin = Clock::now();
            action();
            return std::chrono::duration<double>(Clock::now() - begin).count();
        };
        const auto prepare = [&] {
            device->notify(DeviceDriver::BeforeLiveAcquisition);
            EXPECT_FALSE(device->prepareRecord(true));
            EXPECT_TRUE(device->errorString().endsWith("the camera has not answered yet"));
            // The program does this with every camera that failed to start.
            device->notify(DeviceDriver::Stop);
        };
        // The first start waits about two seconds for an answer. The next ones find the attempt
        // still open and must return sooner, or one dead camera would delay the program at each
        // start.
        EXPECT_GT(timeOf(prepare), 1.9);
        EXPECT_LT(timeOf(prepare), 1);
        EXPECT_LT(timeOf(prepare), 1);
        // Destroys the device while its attempt may still be running. It must be interrupted and
        // not waited for.
        EXPECT_LT(timeOf([&] { device.reset(); }), 5);
    }
    // One request for three starts: neither `Stop` nor the next notification begins a new attempt
    // at this camera.
    EXPECT_EQ(unresponsive.requests().size(), 1u);
}

TEST_F(NetworkCameraDriverTest, StartsAgainAfterAShortRecording) {
    const TestNetworkCamera camera;
    const DeviceHandle device = open(camera.url());
    Common::FrameHandle frame;
    ASSERT_TRUE(device->prepareRecord(false));
    // This is longer than the timeout for starting live pictures.
    for (const auto begin = Clock::now(); Clock::now() - begin < 2100ms;)
        ASSERT_TRUE(nextRecord(*device, frame));
    device->endRecord();
    // A time limit that was still counted from the first start would have passed by now.
    EXPECT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
}

TEST_F(NetworkCameraDriverTest, ResumesWhenTheCameraIsAvailableAgain) {
    TestNetworkCamera camera({"--password", "pw"});
    // Passwords are stored by user and host. The URL below names only the user, so the driver has
    // to look here.
    const QByteArray host = CameraUrl(camera.url()).hostAndPort();
    PasswordStore().setPassword("viewer", host, "pw");
    const DeviceHandle device = open(camera.url("viewer"));
    ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
    // Simulate a keyring that was locked together with the screen: it no longer returns the password.
    PasswordStore().setPassword("viewer", host, "");
    Common::FrameHandle frame;
    // From here on, only a password that the driver has kept since its first start can open the
    // stream again.
    auto record = nextRecord(*device, frame);
    ASSERT_TRUE(record);
    camera.end();
    // Takes the frames that are still waiting until none comes. Otherwise the loop below could end
    // with a frame from before the loss.
    while (device->recordFrame(false)) {
    }
    camera.start();
    const auto begin = Clock::now();
    while (!(frame = device->recordFrame(false)) && Clock::now() - begin < 20s) {
    }
    ASSERT_TRUE(frame);
    record = CompressedFrame::read({frame->getBuffer()->getData(), frame->getBuffer()->getSize()});
    // A decoder can continue only at a key frame. A counter above 0 shows that the numbers go on
    // and don't start again with the new stream.
    EXPECT_TRUE(record && record->isKeyFrame && record->counter > 0);
}

TEST_F(NetworkCameraDriverTest, TearsDownTheOldSessionWhenReconnecting) {
    // For a while, the camera rejects all requests: to continue the stream, to end it, and to start it again.
    const ScriptedCamera camera([number = 0](const QByteArray& request) mutable {
        // Requests 1 to 4 start the stream, 5 to 10 are rejected, and from 11 on the camera
        // answers normally again.
        ++number;
        return number > 4 && number <= 10 ? QByteArray("RTSP/1.0 503 Service Unavailable\r\n\r\n")
                                          : ScriptedCamera::defaultResponse(request);
    });
    const DeviceHandle device = open(camera.url());
    ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
    // The check below reads up to the thirteenth request, so at least 13 must be there.
    ASSERT_TRUE(waitFor([&] { return camera.requests().size() > 12; }));
    const std::vector<std::string> requests = camera.requests();
    // Index 9 is request 10, the last rejected one. Then the old session is ended before a new one
    // is set up, because some cameras allow only a few sessions at once.
    EXPECT_THAT(std::vector(requests.begin() + 9, requests.begin() + 13),
                ElementsAre(StartsWith("DESCRIBE"), StartsWith("TEARDOWN"), StartsWith("DESCRIBE"),
                            StartsWith("SETUP")));
}

/// When the connection is closed, the camera may end the stream.
TEST_F(NetworkCameraDriverTest, StopsUsingGetParameterIfItClosesTheConnection) {
    const ScriptedCamera camera([isSlow = true](const QByteArray& request) mutable {
        // The first request gets no answer, and each later one closes the connection.
        if (request.startsWith("GET_PARAMETER"))
            return std::exchange(isSlow, false) ? QByteArray() : QByteArray(ScriptedCamera::hangUp);
        return request.startsWith("OPTIONS") ? ScriptedCamera::okResponse("Public: GET_PARAMETER\r\n")
                                             : ScriptedCamera::defaultResponse(request);
    });
    const DeviceHandle device = open(camera.url());
    const auto count = [&](const char* method) {
        return std::ranges::count_if(camera.requests(),
                                     [=](const auto& line) { return line.starts_with(method); });
    };
    // A request that was interrupted by the end of the stream doesn't count.
    ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
    // The stream ends while this request is still unanswered. The driver must not conclude from
    // this that the camera can't handle it.
    ASSERT_TRUE(waitFor([&] { return count("GET_PARAMETER") == 1; }));
    device->endRecord();
    for (int start = 1; start <= 2; ++start) {
        ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
        // Counted after the start, so that two more requests must come from keeping the session
        // alive.
        const auto before = count("OPTIONS");
        ASSERT_TRUE(waitFor([&] { return count("OPTIONS") >= before + 2; }));
        device->endRecord();
        // The first round sends the second GET_PARAMETER, loses the connection and changes to
        // OPTIONS. The second round must remember this and send none, so the total stays at 2.
        EXPECT_EQ(count("GET_PARAMETER"), 2) << start;
    }
}

/// Some cameras end the session if they don't get this request.
TEST_F(NetworkCameraDriverTest, RetriesGetParameterForANewStreamIfItWorkedBefore) {
    const ScriptedCamera camera([number = 0](const QByteArray& request) mutable {
        // Only the first of these requests succeeds. Unlike in the test above, the driver thus
        // knows that the camera supports it.
        if (request.startsWith("GET_PARAMETER"))
            return ++number == 1 ? ScriptedCamera::okResponse({}) : QByteArray(ScriptedCamera::hangUp);
        return request.startsWith("OPTIONS") ? ScriptedCamera::okResponse("Public: GET_PARAMETER\r\n")
                                             : ScriptedCamera::defaultResponse(request);
    });
    const DeviceHandle device = open(camera.url());
    // Total counts over both streams: request 1 is answered and 2 and 3 lose the connection. The
    // next stream tries again with 4 and 5.
    for (const int expectedCount : {3, 5}) {
        ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
        EXPECT_TRUE(waitFor([&] {
            return std::ranges::count_if(camera.requests(), [](const auto& line) {
                       return line.starts_with("GET_PARAMETER");
                   }) == expectedCount;
        }));
        device->endRecord();
    }
}

TEST_F(NetworkCameraDriverTest, ReportsAFirewallIfNoFramesArrive) {
    // Its default answers let the stream start, but no picture is ever sent.
    const ScriptedCamera camera;
    const DeviceHandle device = open(camera.url());
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    EXPECT_TRUE(waitFor([&] {
        const std::vector<std::string> lines = messages.take();
        return std::ranges::any_of(lines,
                                   [](const auto& line) { return line.find("firewall") != line.npos; });
    }));
}

/// Returns the port to which a camera should send its pictures, or 0 if the request doesn't contain one.
int streamPort(const QByteArray& request) {
    const int begin = request.indexOf("client_port=");
    // The text is 12 characters long. From "client_port=57000-57001", this takes 57000, the first
    // port of the pair.
    return begin < 0 ? 0 : request.mid(begin + 12).split('-').first().toInt();
}

TEST_F(NetworkCameraDriverTest, DoesNotReportAFirewallIfFramesArrivedBefore) {
    std::atomic<int> port = 0;
    const ScriptedCamera camera([&, number = 0](const QByteArray& request) mutable {
        // Only some requests name a port. The others give 0 and must not overwrite the known one.
        if (const int requestedPort = streamPort(request))
            port = requestedPort;
        // The camera no longer knows the stream. The driver sends the rejected request twice.
        ++number;
        return number == 5 || number == 6 ? QByteArray("RTSP/1.0 454 Session Not Found\r\n\r\n")
                                          : ScriptedCamera::defaultResponse(request);
    });
    const DeviceHandle device = open(camera.url());
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    // A single frame is enough to show that packets can get through.
    QUdpSocket().writeDatagram(SentPackets().packet("\x65key"), QHostAddress::LocalHost, std::uint16_t(port));
    // The second PLAY means that the driver has given up the rejected session and started a new
    // one.
    const auto isSetUpAgain = [&] {
        return std::ranges::count_if(camera.requests(),
                                     [](const auto& line) { return line.starts_with("PLAY"); }) == 2;
    };
    ASSERT_TRUE(waitFor(isSetUpAgain));
    // The new stream gets no packets at all. This leaves time for a warning that would be wrong
    // here, since a frame came through earlier.
    std::this_thread::sleep_for(7s);
    EXPECT_THAT(messages.take(), Not(Contains(HasSubstr("firewall"))));
}

/// Some cameras end the stream if they don't get these reports.
TEST_F(NetworkCameraDriverTest, SendsReceiverReportsWhileFramesArrive) {
    QUdpSocket reports;
    ASSERT_TRUE(reports.bind(QHostAddress::LocalHost));
    // By convention, reports go to the port after the one for pictures. If the socket has port
    // 40001, the camera must therefore name 40000.
    const QByteArray picturePort = "server_port=" + QByteArray::number(reports.localPort() - 1);
    std::atomic<int> port = 0;
    const ScriptedCamera camera([&](const QByteArray& request) {
        if (const int requestedPort = streamPort(request))
            port = requestedPort;
        return ScriptedCamera::defaultResponse(request).replace("server_port=5000", picturePort);
    });
    const DeviceHandle device = open(camera.url());
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    QUdpSocket network;
    SentPackets packets;
    int count = 0;
    // Each round sends another frame, so the stream stays alive until two reports have come.
    const auto arriveRegularly = [&] {
        network.writeDatagram(packets.packet("\x65key"), QHostAddress::LocalHost, std::uint16_t(port));
        if (reports.hasPendingDatagrams()) {
            const QNetworkDatagram report = reports.receiveDatagram();
            EXPECT_TRUE(report.data().startsWith("\x81\xC9"));
            // The report must come from the port that receives the pictures.
            EXPECT_EQ(report.senderPort(), port);
            ++count;
        }
        // One report could belong to the start of the stream. The second shows that they are
        // repeated.
        return count == 2;
    };
    EXPECT_TRUE(waitFor(arriveRegularly));
}

/// This happens in wireless networks.
TEST_F(NetworkCameraDriverTest, DeliversJpegFramesThatArriveTogether) {
    std::atomic<int> port = 0;
    const ScriptedCamera camera([&](const QByteArray& request) {
        if (const int requestedPort = streamPort(request))
            port = requestedPort;
        // In RTP, 26 is the fixed payload type for JPEG. The packets below must carry the same
        // number.
        return ScriptedCamera::defaultResponse(request).replace("RTP/AVP 96", "RTP/AVP 26");
    });
    const DeviceHandle device = open(camera.url());
    ASSERT_TRUE(device->prepareRecord(false)) << device->errorString().toStdString();
    constexpr char picture[] = {0, 0, 0, 0, 1, 50, 80, 60, 'x'};
    SentPackets packets{.payloadType = 26};
    QUdpSocket network;
    // Each picture needs its own timestamp, or the packets would belong to the same frame. The
    // size is given explicitly because the data begins with zeros, where a C string would end.
    for (int i = 0; i < 5; ++i, ++packets.timestamp)
        network.writeDatagram(packets.packet(QByteArray(picture, sizeof picture), true),
                              QHostAddress::LocalHost, std::uint16_t(port));
    // All five frames should be waiting before the first is fetched. None of them may be dropped
    // in favour of a newer one.
    std::this_thread::sleep_for(100ms);
    for (int i = 0; i < 5; ++i)
        EXPECT_TRUE(device->recordFrame(false)) << i;
}

TEST_F(NetworkCameraDriverTest, ReportsLostPacketsOncePerRecording) {
    std::atomic<int> port = 0;
    const ScriptedCamera camera([&](const QByteArray& request) {
        if (const int requestedPort = streamPort(request))
            port = requestedPort;
        return ScriptedCamera::defaultResponse(request);
    });
    IpCameraConfig config = configFor(camera.url());
    config.frameTimeout = 300;
    const DeviceHandle device = open(config);
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    QUdpSocket network;
    SentPackets packets;
    const auto countLossWarnings = [&](bool liveOnly) {
        for (int i = 0; i < 3; ++i) {
            // This packet is made but not sent. It uses up a sequence number, so the driver
            // notices a gap before the next one.
            packets.packet("lost");
            network.writeDatagram(packets.packet("\x65key"), QHostAddress::LocalHost, std::uint16_t(port));
            device->recordFrame(liveOnly);
        }
        const std::vector<std::string> lines = messages.take();
        return std::ranges::count_if(lines,
                                     [](const auto& line) { return line.find("was missed") != line.npos; });
    };
    // Each call loses three packets, but only the first loss in live pictures is reported. When
    // recording begins, it is reported once more.
    EXPECT_EQ(countLossWarnings(true), 1);
    EXPECT_EQ(countLossWarnings(true), 0);
    EXPECT_EQ(countLossWarnings(false), 1) << "of a recording that began behind it";
    EXPECT_EQ(countLossWarnings(false), 0);
}

TEST_F(NetworkCameraDriverTest, ReportsFramesThatExceedTheImageBuffer) {
    const TestNetworkCamera camera(
        {"--codec", "jpeg", "--pattern", "snow", "--size", "1280x720", "--rate", "5"});
    IpCameraConfig config = configFor(camera.url());
    // Noise hardly compresses, so each of these pictures is much larger than the buffer.
    config.imageBufferSize = 100;
    config.frameTimeout = 500;
    const DeviceHandle device = open(config);
    // Despite the small setting, the reported frame size is 196'608 bytes.
    EXPECT_EQ(device->info().frameSize, 256u * 256 * 3);
    ASSERT_TRUE(device->prepareRecord(false));
    // On a busy computer, the first pictures may be incomplete, which is reported, too.
    const auto isSizeWarning = AllOf(HasSubstr("Gate"), HasSubstr("\"Image Buffer Size\""));
    const auto end = Clock::now() + 10s;
    std::vector<std::string> lines;
    while (!Matches(Contains(isSizeWarning))(lines) && Clock::now() < end) {
        // A picture that is too large must be dropped, not delivered in part.
        EXPECT_FALSE(device->recordFrame(false));
        for (const std::string& message : messages.take())
            lines.push_back(message);
    }
    // The loop adds whole batches of lines, so a warning that was repeated within the last batch
    // would be counted here.
    EXPECT_THAT(lines, Contains(isSizeWarning).Times(1));
}

} // namespace
