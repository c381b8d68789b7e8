#include "supplementary/devicedrivers/genicam/gige/gige_stream.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "supplementary/devicedrivers/genicam/gige/image_assembler.h"
#include "supplementary/devicedrivers/genicam/gige/stream_socket.h"
#include "supplementary/devicedrivers/genicam/gige/wake_up.h"

#include <QNetworkInterface>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

using namespace std::chrono_literals;

/// Every camera's socket gets the same: one word about it is enough.
inline __attribute__((visibility("default"))) std::atomic<bool> isSmallBufferTold = false;

struct GigeStream::Impl : ImageAssembler::Receiver {
    using Clock = std::chrono::steady_clock;

    Impl(GigeStream& stream, std::shared_ptr<GenApi::Port> port, const GigeConnection& connection,
         CameraServices& services)
        : stream(stream), port(std::move(port)), connection(connection), services(services) {}

    std::uint8_t* beginImage() override;
    void endImage(ImageAssembler::Time arrival, std::uint64_t cameraTicks) override;
    void loseImages(std::uint64_t count) override;

    QHostAddress destination() const;
    void greetCamera();
    void openSocket();
    void handOver(std::uint64_t time, std::uint64_t cameraTicks);
    void fillNextBuffer(std::uint64_t time);
    void reportSilence();
    void reportLoss();

    GigeStream& stream;
    const std::shared_ptr<GenApi::Port> port;
    const GigeConnection connection;
    CameraServices& services;

    std::atomic<bool> isStopped = true;
    WakeUp stopped;

    // From the thread that starts the camera

    bool isSending = false;
    /// 0: the camera didn't say.
    std::atomic<std::size_t> packetSize = 0;

    // Set by `start`, which the thread that starts the camera waits for

    GigeConfig settings;
    std::uint16_t streamPort = 0;

    // The receiving thread's own

    /// Guarded by `socketMutex` where it ends, and for other threads.
    std::optional<StreamSocket> socket;
    std::mutex socketMutex;
    std::optional<ImageAssembler> images;
    /// In hand-over mode: of the image that is being received.
    Common::BufferHandle buffer;
    std::uint64_t lostImages = 0;
    /// Of these, whole ones that the host had no memory for.
    std::uint64_t discardedImages = 0;
    bool isSlowHostTold = false;
    /// None: packets have come, or it is told that none do.
    std::optional<Clock::time_point> silentSince;
};

GigeStream::GigeStream(std::shared_ptr<GenApi::Port> port, const GigeConnection& connection,
                       CameraServices& services)
    : m_impl(std::make_unique<Impl>(*this, std::move(port), connection, services)) {}

GigeStream::~GigeStream() = default;

// The camera's side

bool GigeStream::startStreaming() {
    constexpr int attempts = 5;
    constexpr std::uint32_t sizeBits = 0xFFFF;
    GenApi::Port& port = *m_impl->port;

    startFrameClock();
    m_impl->isSending = true;
    GigeRegister::write(port, GigeRegister::StreamDestination, m_impl->destination().toIPv4Address());
    try {
        GigeRegister::write(port, GigeRegister::StreamPacketSize, m_impl->settings.packetSize);
    } catch (const GenICam_3_1::RefusedException&) {
        // It keeps to its own.
    }
    m_impl->packetSize = GigeRegister::read(port, GigeRegister::StreamPacketSize) & sizeBits;

    for (int i = 0; i < attempts; ++i) {
        GigeRegister::write(port, GigeRegister::StreamPort, m_impl->streamPort);
        if (GigeRegister::read(port, GigeRegister::StreamPort) == 0)
            continue;
        m_impl->greetCamera();
        return true;
    }
    return false;
}

/// Firewalls let in what looks like an answer.
void GigeStream::Impl::greetCamera() {
    try {
        const std::uint32_t cameraPort = GigeRegister::read(*port, GigeRegister::StreamSourcePort);
        const std::lock_guard lock(socketMutex);
        if (cameraPort != 0 && socket)
            socket->greet(connection.camera, std::uint16_t(cameraPort));
    } catch (const GenICam_3_1::RuntimeException&) {
        // Not every camera tells it.
    }
}

bool GigeStream::stopStreaming() {
    abort();
    if (!std::exchange(m_impl->isSending, false))
        return true;
    try {
        GigeRegister::write(*m_impl->port, GigeRegister::StreamPort, 0);
        return true;
    } catch (const GenICam_3_1::RuntimeException&) {
        return false;
    }
}

void GigeStream::abort() {
    m_impl->isStopped = true;
    m_impl->stopped.call();
    requestStop();
}

void GigeStream::sendLogMessage(CameraServices::Severity severity, const QString& title,
                                const QString& text) {
    m_impl->services.logToHost(severity, title, text);
}

// Reception

bool GigeStream::start() {
    Impl& impl = *m_impl;
    impl.isStopped = false;
    impl.stopped.reset();
    impl.settings = impl.services.config().gige;
    impl.openSocket();
    impl.images.emplace(impl, std::size_t(bufferSize()), impl.packetSize);
    impl.lostImages = impl.discardedImages = 0;
    impl.isSlowHostTold = false;
    impl.silentSince = Impl::Clock::now();
    return true;
}

QHostAddress GigeStream::Impl::destination() const {
    return settings.multicastEnabled ? QHostAddress(settings.multicastAddress) : connection.interfaceAddress;
}

void GigeStream::Impl::openSocket() {
    if (settings.multicastEnabled)
        socket.emplace(connection, destination(), std::uint16_t(settings.multicastPort));
    else
        socket.emplace(connection);
    streamPort = socket->port();
    const int granted = socket->grantedBuffer();
    if (granted < StreamSocket::wantedBuffer && !isSmallBufferTold.exchange(true))
        services.logToHost(
            CameraServices::Warning, "Camera pictures may get lost while the computer is busy.",
            QString("The system lets only %1 bytes of them wait. An administrator cures that with: "
                    "sysctl -w net.core.rmem_max=%2")
                .arg(granted)
                .arg(StreamSocket::wantedBuffer));
}

bool GigeStream::processPackets() {
    // Meanwhile packets gather, and one call of the system takes many: that costs half as much.
    constexpr auto gathering = 500us;
    Impl& impl = *m_impl;
    if (impl.isStopped)
        return false;

    const int count = impl.socket->receive(*impl.images);
    if (count > 0)
        impl.silentSince.reset();
    if (count == StreamSocket::largestBatch)
        return true;
    if (count == 0 && !impl.stopped.awaitReadable(impl.socket->handle(), 100ms))
        impl.reportSilence();
    std::this_thread::sleep_for(gathering);
    return true;
}

bool GigeStream::stop() {
    m_impl->images->finish();
    m_impl->reportLoss();
    holdFrameClock();
    m_impl->buffer.reset();
    const std::lock_guard lock(m_impl->socketMutex);
    m_impl->socket.reset();
    return true;
}

// Images

std::uint8_t* GigeStream::Impl::beginImage() {
    if (!stream.isHandOverMode())
        return static_cast<std::uint8_t*>(stream.currentBuffer());
    // That of an image which got lost will do.
    if (!buffer)
        buffer = Common::Buffer::create(std::uint64_t(stream.bufferSize()));
    return buffer->getData();
}

void GigeStream::Impl::endImage(ImageAssembler::Time arrival, std::uint64_t cameraTicks) {
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, Common::Timestamp::ticksPerSecond>>;
    const auto age = std::chrono::duration_cast<Ticks>(std::chrono::system_clock::now() - arrival);
    const std::uint64_t time = services.hostTime() - std::uint64_t(std::max<std::int64_t>(age.count(), 0));
    if (stream.isHandOverMode())
        handOver(time, cameraTicks);
    else
        fillNextBuffer(time);
}

void GigeStream::Impl::handOver(std::uint64_t time, std::uint64_t cameraTicks) {
    const auto frame = Common::Frame::create(stream.dataType()->clone(), std::exchange(buffer, nullptr),
                                             Common::Timestamp(std::int64_t(time)), 0);
    if (!services.isMemoryAvailable() && stream.handedOverBacklog()) {
        stream.dropOldestHandedOver();
        loseImages(1);
        ++discardedImages;
    }
    stream.pushHandedOver({frame, cameraTicks});
}

void GigeStream::Impl::fillNextBuffer(std::uint64_t time) {
    stream.pushFilled(time);
    if (stream.advanceRing() && !std::exchange(isSlowHostTold, true))
        stream.sendLogMessage(
            CameraServices::Warning, "Possible frame drop detected",
            "It looks like the camera cannot keep up. This could be because of disk drives that are too "
            "slow, or because the data rate of the camera is too fast.");
}

// What goes wrong

void GigeStream::Impl::loseImages(std::uint64_t count) {
    if (lostImages == 0 && settings.logFrameDrops)
        services.logToHost(CameraServices::Warning, "Frame dropped during acquisition.",
                           "At least one frame was dropped during acquisition.  The total frame drops will "
                           "be logged at the end of acquisition.");
    lostImages += count;
}

void GigeStream::Impl::reportLoss() {
    if (lostImages == 0 || !settings.logFrameDrops)
        return;
    QString text = QString("Dropped %1 frames.").arg(lostImages);
    if (discardedImages != 0)
        text += QString(" There was no memory left for %1 of them.").arg(discardedImages);
    if (const std::uint32_t packets = socket->lostPackets())
        text += QString(" This computer was too busy to take %1 packets.").arg(packets);
    else if (discardedImages < lostImages)
        text += " Their packets were lost on the network.";
    services.logToHost(CameraServices::Warning, "Frame drops during acquisition.", text);
}

void GigeStream::Impl::reportSilence() {
    constexpr auto patience = 2s;
    if (!silentSince || Clock::now() - *silentSince < patience)
        return;
    silentSince.reset();
    const int mtu = QNetworkInterface::interfaceFromName(connection.interfaceName).maximumTransmissionUnit();
    services.logToHost(
        CameraServices::Warning, "The camera sends no pictures.",
        QString("Unless it waits for a trigger, its packets may be too large for the network, or a firewall "
                "holds them back. They have %1 bytes, \"%2\" takes up to %3, and they should come to port %4.")
            .arg(packetSize)
            .arg(connection.interfaceName)
            .arg(mtu)
            .arg(streamPort));
}
