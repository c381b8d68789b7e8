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

    // From the thread that starts the camera

    bool isSending = false;
    /// What was asked for, then what the camera says.
    std::atomic<std::size_t> packetSize = 0;
    /// The camera was told to send.
    std::atomic<bool> isExpected = false;

    // Set by `start`, which the thread that starts the camera waits for

    GigeConfig settings;
    std::uint16_t streamPort = 0;

    // The receiving thread's own

    /// Guarded by `socketMutex` where it ends, and for other threads.
    std::optional<StreamSocket> socket;
    std::mutex socketMutex;
    StreamReport report{connection, socket, packetSize, services};
    std::optional<ImageAssembler> images;
    /// In hand-over mode: of the image that is being received.
    Common::BufferHandle buffer;
    /// Whose rows the camera pads: the host gets it without that.
    std::vector<std::uint8_t> paddedImage;
    RowPadding padding;
    std::uint64_t lastTime = 0;
    /// None: packets have come, or nothing more can be done about it.
    std::optional<Clock::time_point> noPacketsSince;
    /// While it is asked, too, or instead of the socket.
    std::optional<GEVFilterInterfaceWrapper> filter;
    /// The socket has, while the filter owed an answer.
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
        // Many cameras refuse what isn't made of whole words.
        GigeRegister::write(port, GigeRegister::StreamPacketSize, m_impl->settings.packetSize & ~3u);
    } catch (const GenICam_3_1::RequestRejectedException&) {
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
        // The filter has ended. The socket is still there, and in a while perhaps another filter.
        m_impl->filter.reset();
        m_impl->noPacketsSince = Impl::Clock::now();
    }
    return true;
}

void GigeStream::Impl::receiveFromSocket() {
    // Meanwhile packets gather, and one call of the system takes many: that costs half as much.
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

/// A firewall may hold back from the socket what the filter still sees. It costs twice as much.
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
    // At first it may have to be started.
    if (!filter)
        return isStopped ? 0ms : 5000ms;
    return isStopped ? 500ms : 2000ms;
}

/// Meanwhile the camera may begin, or be stopped: then there is no need for the filter.
bool GigeStream::Impl::receiveWhileWaitingForFilter(std::chrono::milliseconds waited) {
    while (const int count = socket->receive(*images)) {
        noPacketsSince.reset();
        if (!filter)
            return false;
        // It may only be slow: it gets its ring back once it has answered.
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
        // An image's end may be less than that, and has the time at which it is read.
        filter->waitForData(std::uint32_t(stream.bufferSize()) / 4, 10ms, stopped);
    if (filter->receive(*images) > 0)
        noPacketsSince.reset();
    // Perhaps the camera has only just begun: then the socket does. What came by both ways counts once.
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
    // That of an image which got lost will do.
    if (!buffer)
        buffer = Common::Buffer::create(std::uint64_t(stream.bufferSize()));
    return buffer->getData();
}

void GigeStream::Impl::endImage(ImageAssembler::Time arrival, std::uint64_t cameraTicks, bool isComplete) {
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, Common::Timestamp::ticksPerSecond>>;
    const auto age = std::chrono::duration_cast<Ticks>(std::chrono::system_clock::now() - arrival);
    std::uint64_t time = services.hostTime() - std::uint64_t(std::max<std::int64_t>(age.count(), 0));
    // Two clocks are read one after the other, and the computer's may be set back a little. No two pictures
    // have one time: the later one couldn't be found by it.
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

// Silence

bool GigeStream::Impl::deliversNoPackets() {
    // A slow camera takes seconds until it is told all that it needs.
    if (noPacketsSince && !isExpected)
        noPacketsSince = Clock::now();
    return noPacketsSince && Clock::now() - *noPacketsSince >= StreamReport::pictureTimeout;
}
