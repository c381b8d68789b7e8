#include "supplementary/devicedrivers/genicam/gige/gige_stream.h"

#include "common/system/wake_up_event.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/gige/gev_filter_interface_wrapper.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "supplementary/devicedrivers/genicam/gige/image_assembler.h"
#include "supplementary/devicedrivers/genicam/gige/stream_report.h"
#include "supplementary/devicedrivers/genicam/gige/stream_socket.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <utility>

using namespace std::chrono_literals;

struct GigeStream::Impl : ImageAssembler::Receiver {
    using Clock = std::chrono::steady_clock;

    Impl(GigeStream& stream, std::shared_ptr<GenApi::Port> port, const GigeConnection& connection,
         CameraServices& services)
        : stream(stream), port(std::move(port)), connection(connection), services(services) {}

    std::uint8_t* beginImage(const RowPadding& padding) override;
    void endImage(ImageAssembler::Time arrival, std::uint64_t cameraTicks, bool isComplete) override;
    void loseImages(std::uint64_t count) override;

    QHostAddress destination() const;
    void greetCamera();
    void openSocket();
    std::uint8_t* nextBuffer();
    void handOver(std::uint64_t time, std::uint64_t cameraTicks, bool isComplete);
    void fillNextBuffer(std::uint64_t time);
    void receiveFromSocket();
    void tryPacketFilter();
    std::chrono::milliseconds filterTimeout() const;
    bool receiveWhileWaitingForFilter(std::chrono::milliseconds waited);
    void receiveFromFilter();
    bool deliversNoPackets();

    GigeStream& stream;
    const std::shared_ptr<GenApi::Port> port;
    const GigeConnection connection;
    CameraServices& services;

    std::atomic<bool> isStopped = true;
    Common::WakeUpEvent stopped;

    // Set by the thread that starts the camera

    bool isSending = false;
    /// The requested packet size, and then the one that the camera reports.
    std::atomic<std::size_t> packetSize = 0;
    /// True once the camera has been started.
    std::atomic<bool> isExpected = false;

    // Set by `start`, which the thread that starts the camera waits for

    GigeConfig settings;
    std::uint16_t streamPort = 0;

    // Receiving thread only

    /// Protected by `socketMutex` when it is closed, and when other threads use it.
    std::optional<StreamSocket> socket;
    std::mutex socketMutex;
    StreamReport report{connection, socket, packetSize, services};
    std::optional<ImageAssembler> images;
    /// The buffer of the image being received in hand-over mode.
    Common::BufferHandle buffer;
    /// The image being received, if the camera sends padding after each row. The host gets it without
    /// padding.
    std::vector<std::uint8_t> paddedImage;
    RowPadding padding;
    std::uint64_t lastTime = 0;
    /// Since when there have been no packets. Empty if packets have arrived, or if nothing more can be done
    /// about it.
    std::optional<Clock::time_point> noPacketsSince;
    /// The packet filter, while it is used instead of the socket. At first, both are used.
    std::optional<GEVFilterInterfaceWrapper> filter;
    /// True if the socket has received packets while the filter was slow to respond.
    bool hasSocketReceived = false;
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
        // Many cameras reject sizes that aren't a multiple of 4 bytes.
        GigeRegister::write(port, GigeRegister::StreamPacketSize, m_impl->settings.packetSize & ~3u);
    } catch (const GenICam_3_1::RequestRejectedException&) {
        // The camera keeps its own packet size.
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

/// Sends a datagram to the camera. Firewalls then accept the camera's packets as replies to it.
void GigeStream::Impl::greetCamera() {
    try {
        const std::uint32_t cameraPort = GigeRegister::read(*port, GigeRegister::StreamSourcePort);
        const std::lock_guard lock(socketMutex);
        if (cameraPort != 0 && socket)
            socket->greet(connection.camera, std::uint16_t(cameraPort));
    } catch (const GenICam_3_1::RuntimeException&) {
        // Not every camera has this register.
    }
}

void GigeStream::expectPictures() {
    m_impl->isExpected = true;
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
    m_impl->stopped.set();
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
    impl.packetSize = impl.settings.packetSize;
    impl.openSocket();
    impl.report.begin(impl.settings, impl.services.config().displayName);
    impl.images.emplace(impl, std::size_t(bufferSize()), impl.packetSize,
                        isHandOverMode() && handOverOptions().includesIncomplete);
    impl.lastTime = 0;
    impl.isExpected = false;
    impl.noPacketsSince = Impl::Clock::now();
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
        // The filter has ended. Continue with the socket, and try the filter again later if no packets
        // arrive.
        m_impl->filter.reset();
        m_impl->noPacketsSince = Impl::Clock::now();
    }
    return true;
}

void GigeStream::Impl::receiveFromSocket() {
    // Wait for several packets, and receive them in a single system call. This takes half as much processor
    // time.
    constexpr auto gathering = 500us;
    const int count = socket->receive(*images);
    if (count > 0)
        noPacketsSince.reset();
    if (count == StreamSocket::maxBatchSize)
        return;
    if (count == 0 && !stopped.waitUntilReadable(socket->handle(), 100ms) && deliversNoPackets())
        tryPacketFilter();
    std::this_thread::sleep_for(gathering);
}

/// Requests the packets from the packet filter, which may still see them if a firewall blocks them. This
/// takes twice as much processor time.
void GigeStream::Impl::tryPacketFilter() {
    noPacketsSince = Clock::now();
    report.onFilterRequested();
    hasSocketReceived = false;
    filter.emplace(connection.interfaceHardwareAddress, connection.interfaceName,
                   [this](std::chrono::milliseconds waited) { return receiveWhileWaitingForFilter(waited); });
    const GEVFilterInterfaceWrapper::Status status = filter->status();
    if (status == GEVFilterInterfaceWrapper::Ready)
        return filter->addFilter(connection.camera, destination(), streamPort);
    filter.reset();
    if (std::exchange(noPacketsSince, std::nullopt))
        report.onNoPackets(status == GEVFilterInterfaceWrapper::NoService);
}

std::chrono::milliseconds GigeStream::Impl::filterTimeout() const {
    // The filter may have to be started first.
    if (!filter)
        return isStopped ? 0ms : 5000ms;
    return isStopped ? 500ms : 2000ms;
}

/// Called while waiting for the packet filter. Receives from the socket in the meantime, because the camera
/// may only just have started. Returns false if the filter isn't needed any more, or doesn't respond.
bool GigeStream::Impl::receiveWhileWaitingForFilter(std::chrono::milliseconds waited) {
    while (const int count = socket->receive(*images)) {
        noPacketsSince.reset();
        if (!filter)
            return false;
        // The filter may only be slow. Wait for its reply, so that its ring can be released.
        hasSocketReceived = true;
        if (count < StreamSocket::maxBatchSize || isStopped)
            break;
    }
    if (waited < filterTimeout())
        return true;
    if (isStopped)
        noPacketsSince.reset();
    else
        report.onFilterUnresponsive();
    return false;
}

void GigeStream::Impl::receiveFromFilter() {
    const bool isUndecided = filter->receivedBytes() == 0;
    if (isUndecided)
        stopped.waitUntilReadable(socket->handle(), 20ms);
    else
        // Don't wait long for this amount of data. The end of an image may be smaller, and the image's time
        // is when its end is read.
        filter->waitForData(std::uint32_t(stream.bufferSize()) / 4, 10ms, stopped);
    if (filter->receive(*images) > 0)
        noPacketsSince.reset();
    // If the socket receives packets, the camera had only just started, and the filter isn't needed. Packets
    // that arrive both ways are counted only once.
    if (isUndecided && (hasSocketReceived || socket->receive(*images) > 0)) {
        noPacketsSince.reset();
        filter.reset();
    } else if (filter->receivedBytes() != 0) {
        report.onFilterReceived();
    } else if (deliversNoPackets()) {
        noPacketsSince.reset();
        report.onNoPackets(false);
    }
}

bool GigeStream::stop() {
    m_impl->images->finish();
    m_impl->report.end();
    if (m_impl->filter)
        m_impl->report.onFilterEnd(m_impl->filter->receivedBytes());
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
    // Reuse the buffer of an image that was lost.
    if (!buffer)
        buffer = Common::Buffer::create(std::uint64_t(stream.bufferSize()));
    return buffer->getData();
}

void GigeStream::Impl::endImage(ImageAssembler::Time arrival, std::uint64_t cameraTicks, bool isComplete) {
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, Common::Timestamp::ticksPerSecond>>;
    const auto age = std::chrono::duration_cast<Ticks>(std::chrono::system_clock::now() - arrival);
    std::uint64_t time = services.hostTime() - std::uint64_t(std::max<std::int64_t>(age.count(), 0));
    // The time may be too early, because two clocks are read one after the other, and the computer's clock
    // may be set back a little. Two pictures must not have the same time, because then the second one
    // couldn't be found by its time.
    if (time <= lastTime && lastTime - time < Common::Timestamp::ticksPerSecond)
        time = lastTime + 1;
    lastTime = time;
    if (isComplete)
        report.onCompleteImage();
    if (padding.size() != 0)
        padding.remove(paddedImage.data(), nextBuffer(), std::size_t(stream.bufferSize()));
    if (stream.isHandOverMode())
        handOver(time, cameraTicks, isComplete);
    else
        fillNextBuffer(time);
}

void GigeStream::Impl::handOver(std::uint64_t time, std::uint64_t cameraTicks, bool isComplete) {
    const auto frame = Common::Frame::create(stream.dataType()->clone(), std::exchange(buffer, nullptr),
                                             Common::Timestamp(std::int64_t(time)), 0);
    if (!stream.pushHandedOver({frame, cameraTicks, isComplete}, services.hasMemoryForFrames())) {
        stream.countLostFrames(1);
        report.onDiscardedImage();
    }
}

void GigeStream::Impl::fillNextBuffer(std::uint64_t time) {
    stream.pushFilled(time);
    if (stream.advanceRing())
        report.onSlowHost();
}

void GigeStream::Impl::loseImages(std::uint64_t count) {
    stream.countLostFrames(count);
    report.onLostImages(count, images->payloadType());
}

// Missing packets

bool GigeStream::Impl::deliversNoPackets() {
    // Wait until the camera has been started, because configuring a slow camera takes seconds.
    if (noPacketsSince && !isExpected)
        noPacketsSince = Clock::now();
    return noPacketsSince && Clock::now() - *noPacketsSince >= StreamReport::pictureTimeout;
}
