#include "supplementary/devicedrivers/genicam/gige/gige_stream.h"

#include "common/system/wake_up.h"
#include "supplementary/devicedrivers/common/lost_frames.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/gige/gev_filter_interface_wrapper.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "supplementary/devicedrivers/genicam/gige/image_assembler.h"
#include "supplementary/devicedrivers/genicam/gige/stream_socket.h"

#include <QCoreApplication>
#include <QNetworkInterface>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>

using namespace std::chrono_literals;

/// Every camera's socket gets the same: one word about it is enough.
inline __attribute__((visibility("default"))) std::atomic<bool> isSmallBufferTold = false;

namespace {

/// Gives cameras room, and a way through a firewall.
QString setupCommand() {
    return "sudo \"" + QCoreApplication::applicationDirPath() + "/FilterDriver/netfiltersetup\" /Install";
}

} // namespace

struct GigeStream::Impl : ImageAssembler::Receiver {
    using Clock = std::chrono::steady_clock;

    Impl(GigeStream& stream, std::shared_ptr<GenApi::Port> port, const GigeConnection& connection,
         CameraServices& services)
        : stream(stream), port(std::move(port)), connection(connection), services(services) {}

    std::uint8_t* beginImage(const RowPadding& padding) override;
    void endImage(ImageAssembler::Time arrival, std::uint64_t cameraTicks, bool isWhole) override;
    void loseImages(std::uint64_t count) override;

    QHostAddress destination() const;
    void greetCamera();
    void openSocket();
    std::uint8_t* nextBuffer();
    void handOver(std::uint64_t time, std::uint64_t cameraTicks, bool isWhole);
    void fillNextBuffer(std::uint64_t time);
    void receiveFromSocket();
    void askFilter();
    std::chrono::milliseconds filterPatience() const;
    bool awaitFilter(std::chrono::milliseconds waited);
    void receiveFromFilter();
    bool isSilent() const;
    void reportFilter();
    void reportSilence();
    void reportIncompleteness();
    int largestPacket() const;
    void reportLoss();
    void tellLoss(const DeviceDriver::Problem& loss);
    void reportFilterRate();

    GigeStream& stream;
    const std::shared_ptr<GenApi::Port> port;
    const GigeConnection connection;
    CameraServices& services;

    std::atomic<bool> isStopped = true;
    Common::WakeUp stopped;

    // From the thread that starts the camera

    bool isSending = false;
    /// What was asked for, then what the camera says.
    std::atomic<std::size_t> packetSize = 0;

    // Set by `start`, which the thread that starts the camera waits for

    GigeConfig settings;
    QString cameraName;
    std::uint16_t streamPort = 0;

    // The receiving thread's own

    /// Guarded by `socketMutex` where it ends, and for other threads.
    std::optional<StreamSocket> socket;
    std::mutex socketMutex;
    std::optional<ImageAssembler> images;
    /// In hand-over mode: of the image that is being received.
    Common::BufferHandle buffer;
    /// Whose rows the camera pads: the host gets it without that.
    std::vector<std::uint8_t> paddedImage;
    RowPadding padding;
    std::uint64_t lastTime = 0;
    std::uint64_t lostImages = 0;
    /// Of these, whole ones that the host had no memory for.
    std::uint64_t discardedImages = 0;
    bool isSlowHostTold = false;
    /// None: packets have come, or nothing more can be done about it.
    std::optional<Clock::time_point> silentSince;
    /// Images have come since then, but none that was whole.
    std::optional<Clock::time_point> incompleteSince;
    bool isSilenceTold = false, isIncompletenessTold = false;
    /// While it is asked, too, or instead of the socket.
    std::optional<GEVFilterInterfaceWrapper> filter;
    Clock::time_point filterSince;
    /// The socket has, while the filter owed an answer.
    bool hasSocketHeard = false;
    bool isFilterMissing = false;
    bool isFilterTold = false;
    bool isDeafFilterTold = false;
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
    impl.cameraName = impl.services.config().displayName;
    impl.packetSize = impl.settings.packetSize;
    impl.openSocket();
    impl.images.emplace(impl, std::size_t(bufferSize()), impl.packetSize,
                        isHandOverMode() && handOver().includesIncomplete);
    impl.lostImages = impl.discardedImages = impl.lastTime = 0;
    impl.incompleteSince.reset();
    impl.isSlowHostTold = impl.isSilenceTold = impl.isIncompletenessTold = false;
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
                    "%2")
                .arg(granted)
                .arg(setupCommand()));
}

bool GigeStream::processPackets() {
    if (m_impl->isStopped)
        return false;
    try {
        if (m_impl->filter)
            m_impl->receiveFromFilter();
        else
            m_impl->receiveFromSocket();
    } catch (const std::system_error&) {
        // The filter has ended. The socket is still there, and in a while perhaps another filter.
        m_impl->filter.reset();
        m_impl->silentSince = Impl::Clock::now();
    }
    return true;
}

void GigeStream::Impl::receiveFromSocket() {
    // Meanwhile packets gather, and one call of the system takes many: that costs half as much.
    constexpr auto gathering = 500us;
    const int count = socket->receive(*images);
    if (count > 0)
        silentSince.reset();
    if (count == StreamSocket::largestBatch)
        return;
    if (count == 0 && !stopped.awaitReadable(socket->handle(), 100ms) && isSilent())
        askFilter();
    std::this_thread::sleep_for(gathering);
}

/// A firewall may hold back from the socket what the filter still sees. It costs twice as much.
void GigeStream::Impl::askFilter() {
    silentSince = filterSince = Clock::now();
    hasSocketHeard = false;
    filter.emplace(connection.interfaceHardwareAddress, connection.interfaceName,
                   [this](std::chrono::milliseconds waited) { return awaitFilter(waited); });
    isFilterMissing = filter->status() == GEVFilterInterfaceWrapper::NoService;
    if (filter->status() == GEVFilterInterfaceWrapper::Ready) {
        filter->addFilter(connection.camera, destination(), streamPort);
    } else {
        filter.reset();
        if (silentSince)
            reportSilence();
    }
}

std::chrono::milliseconds GigeStream::Impl::filterPatience() const {
    // At first it may have to be started.
    if (!filter)
        return isStopped ? 0ms : 5000ms;
    return isStopped ? 500ms : 2000ms;
}

/// Meanwhile the camera may begin, or be stopped: then there is no need for the filter.
bool GigeStream::Impl::awaitFilter(std::chrono::milliseconds waited) {
    while (const int count = socket->receive(*images)) {
        silentSince.reset();
        if (!filter)
            return false;
        // It may only be slow: it gets its ring back once it has answered.
        hasSocketHeard = true;
        if (count < StreamSocket::largestBatch || isStopped)
            break;
    }
    if (waited < filterPatience())
        return true;
    if (isStopped)
        silentSince.reset();
    else if (!std::exchange(isDeafFilterTold, true))
        services.logToHost(CameraServices::Warning, "The packet filter doesn't answer.",
                           "Pictures that a firewall holds back are lost. An administrator restarts the "
                           "filter with: sudo systemctl restart ostrel-netfilter");
    return false;
}

void GigeStream::Impl::receiveFromFilter() {
    const bool isUndecided = filter->receivedBytes() == 0;
    if (isUndecided)
        stopped.awaitReadable(socket->handle(), 20ms);
    else
        // An image's end may be less than that, and has the time at which it is read.
        filter->waitForData(std::uint32_t(stream.bufferSize()) / 4, 10ms, stopped);
    if (filter->receive(*images) > 0)
        silentSince.reset();
    // Perhaps the camera has only just begun: then the socket does. What came by both ways counts once.
    if (isUndecided && (hasSocketHeard || socket->receive(*images) > 0)) {
        silentSince.reset();
        filter.reset();
    } else if (filter->receivedBytes() != 0) {
        reportFilter();
    } else if (isSilent()) {
        reportSilence();
    }
}

bool GigeStream::stop() {
    m_impl->images->finish();
    m_impl->reportLoss();
    m_impl->reportFilterRate();
    m_impl->filter.reset();
    m_impl->buffer.reset();
    const std::lock_guard lock(m_impl->socketMutex);
    m_impl->socket.reset();
    return true;
}

// Images

std::uint8_t* GigeStream::Impl::beginImage(const RowPadding& itsPadding) {
    padding = itsPadding;
    if (padding.size() == 0)
        return nextBuffer();
    paddedImage.resize(std::size_t(stream.bufferSize()) + padding.size());
    return paddedImage.data();
}

std::uint8_t* GigeStream::Impl::nextBuffer() {
    if (!stream.isHandOverMode())
        return static_cast<std::uint8_t*>(stream.currentBuffer());
    // That of an image which got lost will do.
    if (!buffer)
        buffer = Common::Buffer::create(std::uint64_t(stream.bufferSize()));
    return buffer->getData();
}

void GigeStream::Impl::endImage(ImageAssembler::Time arrival, std::uint64_t cameraTicks, bool isWhole) {
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, Common::Timestamp::ticksPerSecond>>;
    const auto age = std::chrono::duration_cast<Ticks>(std::chrono::system_clock::now() - arrival);
    std::uint64_t time = services.hostTime() - std::uint64_t(std::max<std::int64_t>(age.count(), 0));
    // Two clocks are read one after the other; only where somebody sets them the time goes back.
    if (time < lastTime && lastTime - time < Common::Timestamp::ticksPerSecond)
        time = lastTime;
    lastTime = time;
    if (isWhole)
        incompleteSince.reset();
    if (padding.size() != 0)
        padding.remove(paddedImage.data(), nextBuffer(), std::size_t(stream.bufferSize()));
    if (stream.isHandOverMode())
        handOver(time, cameraTicks, isWhole);
    else
        fillNextBuffer(time);
}

void GigeStream::Impl::handOver(std::uint64_t time, std::uint64_t cameraTicks, bool isWhole) {
    const auto frame = Common::Frame::create(stream.dataType()->clone(), std::exchange(buffer, nullptr),
                                             Common::Timestamp(std::int64_t(time)), 0);
    if (!stream.pushHandedOver({frame, cameraTicks, isWhole}, services.isMemoryAvailable())) {
        loseImages(1);
        ++discardedImages;
    }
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
        tellLoss(DeviceDriver::frameLost());
    lostImages += count;
    stream.countLostFrames(count);
    if (!incompleteSince)
        incompleteSince = Clock::now();
    reportIncompleteness();
}

void GigeStream::Impl::reportLoss() {
    if (lostImages == 0 || !settings.logFrameDrops)
        return;
    QStringList reasons;
    if (discardedImages != 0)
        reasons += QString("There was no memory left for %1 of them.").arg(discardedImages);
    if (const std::uint32_t packets = socket->lostPackets())
        reasons += QString("This computer was too busy to take %1 packets.").arg(packets);
    else if (discardedImages < lostImages)
        reasons += "Their packets were lost on the network.";
    tellLoss(DeviceDriver::framesLost(lostImages, reasons.join(' ').toStdString()));
}

void GigeStream::Impl::tellLoss(const DeviceDriver::Problem& loss) {
    services.logToHost(CameraServices::Warning, QString::fromStdString(loss.title),
                       QString::fromStdString(loss.text));
}

/// Until their pictures come people don't wait longer for a reason.
constexpr auto patience = 2s;

int GigeStream::Impl::largestPacket() const {
    return QNetworkInterface::interfaceFromName(connection.interfaceName).maximumTransmissionUnit();
}

void GigeStream::Impl::reportIncompleteness() {
    if (Clock::now() - *incompleteSince < patience || std::exchange(isIncompletenessTold, true))
        return;
    QString reason = "Packets get lost on the network: a cable, a switch or a camera that sends too fast may "
                     "be at fault.";
    if (const int largest = largestPacket(); std::size_t(largest) < packetSize)
        reason =
            QString("Its packets have %1 bytes, \"%2\" takes up to %3: choose a smaller \"Packet Size\".")
                .arg(packetSize)
                .arg(connection.interfaceName)
                .arg(largest);
    else if (const std::uint32_t packets = socket->lostPackets())
        reason = QString("This computer was too busy to take %1 packets.").arg(packets);
    services.logToHost(CameraServices::Warning, "None of the camera's pictures is complete.", reason);
}

bool GigeStream::Impl::isSilent() const {
    return silentSince && Clock::now() - *silentSince >= patience;
}

void GigeStream::Impl::reportFilter() {
    if (!std::exchange(isFilterTold, true))
        services.logToHost(CameraServices::Warning, "A firewall holds back the camera's pictures.",
                           QString("They come through the packet filter, which takes twice the processor "
                                   "time, until the firewall lets in UDP port %1 from \"%2\" (%3).")
                               .arg(streamPort)
                               .arg(cameraName, connection.camera.toString()));
}

void GigeStream::Impl::reportSilence() {
    silentSince.reset();
    if (std::exchange(isSilenceTold, true))
        return;
    if (settings.accessMode == GigeConfig::ReadOnly && !settings.multicastEnabled)
        return services.logToHost(
            CameraServices::Warning, "The camera sends no pictures.",
            "With \"Read Only\" this computer may not start it, and without multicast its pictures go to the "
            "computer that controls it alone.");
    QString text =
        QString(
            "Unless it waits for a trigger or exposes for long, its packets may be too large for the "
            "network, or a firewall "
            "holds them back. They have %1 bytes, \"%2\" takes up to %3, and they should come to port %4.")
            .arg(packetSize)
            .arg(connection.interfaceName)
            .arg(largestPacket())
            .arg(streamPort);
    if (isFilterMissing)
        text += " An administrator gets them through a firewall with: " + setupCommand();
    services.logToHost(CameraServices::Warning, "The camera sends no pictures.", text);
}

void GigeStream::Impl::reportFilterRate() {
    if (!filter)
        return;
    const double megabytes = double(filter->receivedBytes()) / (1 << 20);
    const double seconds = std::chrono::duration<double>(Clock::now() - filterSince).count();
    services.logVerbose(QString("Camera has read %1 MB in %2 seconds for a data rate of %3 MB/s")
                            .arg(megabytes, 0, 'f', 2)
                            .arg(seconds, 0, 'f', 2)
                            .arg(megabytes / seconds, 0, 'f', 2));
}
