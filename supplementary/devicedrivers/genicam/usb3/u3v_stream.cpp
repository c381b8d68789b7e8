#include "supplementary/devicedrivers/genicam/usb3/u3v_stream.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/buffer_aligned.h"
#include "supplementary/devicedrivers/genicam/row_padding.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_setup_program.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

using namespace std::chrono_literals;
using namespace U3VRegister;
using std::chrono::steady_clock;

namespace {

constexpr std::uint32_t trailerMagic = 0x54563355;
/// The size of USB 3 packets, in bytes, and a multiple of the size of USB 2 packets.
constexpr std::uint32_t packetSize = 1024;

void checkPictureSize(std::uint64_t size) {
    if (size == 0 || size > std::numeric_limits<std::int32_t>::max())
        throw GenICam_3_1::LogicalErrorException("The camera can't send pictures of " + std::to_string(size) +
                                                 " bytes.");
}

/// Returns the minimum size of the buffer for a leader or a trailer, in bytes.
std::uint32_t minCapacity(bool isSet, int size) {
    constexpr std::uint32_t usual = 1024;
    return isSet && size > 0 ? std::uint32_t(size) : usual;
}

/// Returns the number of rows that the camera has sent, or 0 if the trailer, of which `size` bytes arrived,
/// doesn't have it. Also returns 0 if the camera reports an error, such as a full buffer, or if it has sent
/// more than the `receivedBytes` of payload that arrived.
std::uint32_t sentRows(const std::vector<std::uint8_t>& trailer, std::uint64_t size,
                       std::uint64_t receivedBytes) {
    constexpr std::size_t statusOffset = 16, payloadSizeOffset = 20, rowsOffset = 28;
    const std::uint8_t* const bytes = trailer.data();
    const bool isUsable = size >= rowsOffset + sizeof(std::uint32_t) &&
                          qFromLittleEndian<std::uint32_t>(bytes) == trailerMagic &&
                          qFromLittleEndian<std::uint16_t>(bytes + statusOffset) == 0 &&
                          qFromLittleEndian<std::uint64_t>(bytes + payloadSizeOffset) == receivedBytes;
    return isUsable ? qFromLittleEndian<std::uint32_t>(bytes + rowsOffset) : 0;
}

} // namespace

/// A picture that is being received, or is waiting to be delivered.
struct U3VStream::Block {
    Common::BufferHandle image;
    std::vector<std::uint8_t> leader, trailer;
    std::uint64_t hostTime = 0, cameraTicks = 0;
    RowPadding padding;
    /// Bytes of the payload that have arrived.
    std::uint64_t receivedBytes = 0;
    /// The payload was too short for the whole image. Reset if the trailer shows that the camera ended the
    /// picture early and nothing was lost.
    bool isDamaged = false;
};

struct U3VStream::Transfer {
    Transfer(U3VStream& stream, std::shared_ptr<Block> block, const Step& step)
        : stream(stream), block(std::move(block)), step(step), usb(libusb_alloc_transfer(0)) {
        if (!usb)
            throw std::bad_alloc();
    }
    Transfer(const Transfer&) = delete;
    ~Transfer() { libusb_free_transfer(usb); }

    U3VStream& stream;
    const std::shared_ptr<Block> block;
    const Step step;
    libusb_transfer* const usb;
    std::list<Transfer>::iterator self;
};

U3VStream::U3VStream(std::shared_ptr<U3VPort> port, const U3VConfig& settings, CameraServices& services)
    : m_port(std::move(port)), m_device(m_port->device()), m_settings(settings), m_services(services) {}

U3VStream::~U3VStream() = default;

void U3VStream::sendLogMessage(CameraServices::Severity severity, const QString& title, const QString& text) {
    m_services.logToHost(severity, title, text);
}

// Getting ready to receive

bool U3VStream::start() {
    const auto technology = U3VRegister::read<std::uint64_t>(*m_port, TechnologyRegisters);
    m_registers = U3VRegister::read<std::uint64_t>(*m_port, technology + StreamRegisters);
    set(StreamControl, 0);
    readClock();
    agreeOnTransfers();

    m_claim.emplace(*m_device, m_device->endpoints().streamInterface);
    try {
        const std::lock_guard lock(m_mutex);
        m_isReceiving = true;
        m_isStalled = m_isSystemFull = false;
        m_nextStep = 0;
        m_lastProgress = steady_clock::now();
        m_lastBlockId.reset();
        m_consecutiveErrors = 0;
        queueTransfers();
    } catch (...) {
        stop();
        throw;
    }
    return true;
}

void U3VStream::arm(std::int64_t announcedPayload) {
    m_announcedPayload = announcedPayload;
    const std::lock_guard lock(m_mutex);
    m_isStopping = m_hasReportedMemoryShortage = m_hasReportedSlowHost = false;
}

std::uint32_t U3VStream::get(U3VRegister::Stream offset) const {
    return U3VRegister::read<std::uint32_t>(*m_port, m_registers + offset);
}

void U3VStream::set(U3VRegister::Stream offset, std::uint32_t value) {
    U3VRegister::write(*m_port, m_registers + offset, value);
}

/// Compares the camera's clock with that of this computer.
void U3VStream::readClock() {
    constexpr std::uint32_t latch = 1;
    constexpr auto timeout = 5ms;
    std::uint64_t ticks = 0;
    try {
        const auto before = U3VRegister::read<std::uint64_t>(*m_port, Timestamp);
        U3VRegister::write(*m_port, TimestampLatch, latch);
        for (const auto end = steady_clock::now() + timeout; ticks == 0 && steady_clock::now() < end;)
            if (const auto now = U3VRegister::read<std::uint64_t>(*m_port, Timestamp); now != before)
                ticks = now;
    } catch (const GenICam_3_1::RequestRejectedException&) {
        // The clocks are compared when the first picture arrives.
    }
    m_clock.compare(ticks, Common::Timestamp(std::int64_t(m_services.hostTime())));
}

/// Negotiates the sizes of the transfers with the camera, which decides in the end.
void U3VStream::agreeOnTransfers() {
    const std::uint32_t alignment = 1u << (get(StreamInfo) >> 24 & 0x1f);
    const std::uint64_t announced =
        std::max<std::uint64_t>(U3VRegister::read<std::uint64_t>(*m_port, m_registers + RequiredPayloadSize),
                                std::max<std::int64_t>(m_announcedPayload, 0));
    checkPictureSize(announced);
    // What has been learned from smaller pictures doesn't apply to larger ones.
    if (m_sentPayload.announced != announced || m_sentPayload.size < std::uint64_t(bufferSize()))
        m_sentPayload = {announced, announced};
    m_payloadSize = m_sentPayload.size;
    const std::uint32_t maxTransferSize =
        m_settings.maxTransferSizeEnabled ? std::max(m_settings.transferSize, 0) : 0;
    const U3VTransferLayout wanted = U3VTransferLayout::forPayload(m_payloadSize, maxTransferSize, alignment);

    // Some cameras report at first that they need no buffer for a leader and a trailer.
    const GenicamSettings& settings = m_services.settings();
    const std::uint32_t minLeader = minCapacity(settings.isLeaderSizeSet, settings.leaderSize);
    const std::uint32_t minTrailer = minCapacity(settings.isTrailerSizeSet, settings.trailerSize);
    const auto wantedCapacity = [&](U3VRegister::Stream required, std::uint32_t minimum) {
        return std::uint32_t(U3VTransferLayout::roundUp(std::max(get(required), minimum), alignment));
    };
    set(MaximumLeaderSize, wantedCapacity(RequiredLeaderSize, minLeader));
    set(MaximumTrailerSize, wantedCapacity(RequiredTrailerSize, minTrailer));
    set(PayloadTransferSize, wanted.transferSize);
    set(PayloadTransferCount, wanted.transferCount);
    set(FinalTransfer1Size, wanted.finalSize1);
    set(FinalTransfer2Size, wanted.finalSize2);
    set(StreamControl, 1);
    const std::uint32_t state = get(StreamControl);
    const auto log = [this](const char* text, auto... numbers) {
        m_services.logVerbose("VRQ: " + QString::asprintf(text, numbers...));
    };
    log("Alignment Restriction 0x%X.", alignment);
    log("Expected payloadSize 0x%X payloadTransferCount 0x%X finalPayloadSize1 0x%X", wanted.transferSize,
        wanted.transferCount, wanted.finalSize1);
    log("What is the streaming state? %u", state);
    log("Leader size 0x%X. Trailer size 0x%X.", get(MaximumLeaderSize), get(MaximumTrailerSize));
    if (state == 0)
        sendLogMessage(CameraServices::Error, "Unable to start streaming",
                       "The streaming parameters are invalid for this camera.  Try changing the width or "
                       "height of the camera to a power of 2 (such as 1024 x 1024) to see if the camera can "
                       "successfully stream video");

    const U3VTransferLayout agreed{get(PayloadTransferSize), get(PayloadTransferCount),
                                   get(FinalTransfer1Size), get(FinalTransfer2Size)};
    log("PayloadSize[%u] PayloadTransferCount[%u] FinalPayloadSize1[%u] FinalPayloadSize2[%u]",
        agreed.transferSize, agreed.transferCount, agreed.finalSize1, agreed.finalSize2);
    const auto agreedCapacity = [&](U3VRegister::Stream maximum, std::uint32_t minimum) {
        constexpr std::uint32_t maxCapacity = 1 << 20;
        return std::min(std::max(get(maximum), minimum), maxCapacity);
    };
    planTransfers(agreed.total() != 0 ? agreed : wanted, agreedCapacity(MaximumLeaderSize, minLeader),
                  agreedCapacity(MaximumTrailerSize, minTrailer));
    if (m_blockSize < std::uint64_t(bufferSize()))
        throw GenICam_3_1::LogicalErrorException(
            QString("The camera sends only %1 of the %2 bytes of a picture. Try another width, height or "
                    "transfer size, or cut its power for a moment.")
                .arg(m_blockSize)
                .arg(bufferSize())
                .toStdString());
}

void U3VStream::planTransfers(const U3VTransferLayout& layout, std::uint32_t leaderCapacity,
                              std::uint32_t trailerCapacity) {
    constexpr std::uint32_t maxTransfers = 1 << 16;
    checkPictureSize(layout.total());
    if (layout.transferCount > maxTransfers)
        throw GenICam_3_1::LogicalErrorException("The camera wants to send each picture in " +
                                                 std::to_string(layout.transferCount) + " transfers.");
    m_steps = {{Kind::Leader, 0, leaderCapacity}};
    m_blockSize = 0;
    const auto addPayload = [this](std::uint32_t length) {
        if (length != 0)
            m_steps.push_back({Kind::Payload, std::exchange(m_blockSize, m_blockSize + length), length});
    };
    for (std::uint32_t count = 0; count < layout.transferCount; ++count)
        addPayload(layout.transferSize);
    addPayload(layout.finalSize1);
    addPayload(layout.finalSize2);
    if (m_endsEmpty && m_payloadSize == m_blockSize) {
        // Make the last payload transfer longer than the payload, so that it ends with the empty packet. A
        // separate transfer would receive the trailer if the camera ends the picture early, because then no
        // additional empty packet follows. But if the last packet of the payload is a short one, it already
        // ends the longer transfer, so the empty packet needs a transfer of its own.
        if (m_blockSize % packetSize == 0)
            m_steps.back().length += packetSize;
        else
            m_steps.push_back({Kind::EmptyPacket, 0, trailerCapacity});
    }
    m_steps.push_back({Kind::Trailer, 0, trailerCapacity});
}

void U3VStream::disableStreaming() {
    if (m_registers != 0)
        set(StreamControl, 0);
}

// Reception

bool U3VStream::processPackets() {
    // Try to queue transfers regularly, because there is no notification when other programs free the
    // system's memory for them.
    constexpr auto timeout = 100ms;
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, timeout,
                       [this] { return m_isStopping || !m_complete.empty() || canQueueTransfer(); });
    while (!m_isStopping && !m_complete.empty()) {
        const std::shared_ptr<Block> block = std::move(m_complete.front());
        m_complete.pop_front();
        lock.unlock();
        deliver(*block);
        lock.lock();
    }
    m_isSystemFull = false;
    queueTransfers();
    const auto idleTime = steady_clock::now() - m_lastProgress;
    if (m_isReceiving && m_settings.restartOnNoData &&
        idleTime >= std::chrono::milliseconds(m_settings.noDataTimeout))
        beginRestart();
    return !m_isStopping;
}

void U3VStream::deliver(const Block& block) {
    const int size = bufferSize();
    if (block.padding.size() != 0)
        block.padding.remove(block.image->getData(), block.image->getData(), std::size_t(size));
    if (isHandOverMode()) {
        block.image->setSize(size);
        const auto frame = Common::Frame::create(
            dataType(), block.image, Common::Timestamp(std::int64_t(block.hostTime)), m_frameNumber++);
        if (!pushHandedOver({frame, block.cameraTicks, !block.isDamaged}, m_services.hasMemoryForFrames())) {
            const std::lock_guard lock(m_mutex);
            countDrops(1);
        }
        return;
    }
    std::memcpy(currentBuffer(), block.image->getData(), size);
    pushFilled(block.hostTime);
    if (advanceRing() && !std::exchange(m_hasReportedSlowHost, true))
        sendLogMessage(CameraServices::Warning, "Possible frame drop detected",
                       "It looks like the camera cannot keep up. This is caused from the data rate of the "
                       "camera being too fast and/or the write speed of the drives is too slow. Try "
                       "decreasing the data rate of the camera or use a drive with a higher write speed.");
}

bool U3VStream::stopStreaming() {
    abort();
    return true;
}

void U3VStream::abort() {
    requestStop();
    const std::lock_guard lock(m_mutex);
    m_isStopping = true;
    m_changed.notify_all();
}

bool U3VStream::stop() {
    std::unique_lock lock(m_mutex);
    m_isReceiving = false;
    for (const Transfer& transfer : m_inFlight)
        libusb_cancel_transfer(transfer.usb);
    // Until then, the system may write to the pictures.
    m_changed.wait(lock, [this] { return m_inFlight.empty(); });
    if (m_isStopping)
        m_complete.clear();
    m_nextBlock.reset();
    m_claim.reset();
    return true;
}

// Queueing

/// Returns true if another transfer can be queued. If a picture has been started, the rest of it is always
/// queued.
bool U3VStream::canQueueTransfer() const {
    // Other cameras need some of the system's memory for transfers, too.
    constexpr std::uint64_t maxBytesInFlight = 128 << 20;
    // Until the stream has started, the size of the pictures is unknown.
    if (!m_isReceiving || m_isStopping || m_isStalled || m_isSystemFull)
        return false;
    return m_nextStep != 0 || (int(m_inFlight.size()) <= std::max(m_settings.maxQueuedTransfers, 0) &&
                               m_bytesInFlight < std::max(maxBytesInFlight, 2 * m_blockSize));
}

void U3VStream::queueTransfers() {
    while (canQueueTransfer()) {
        if (m_nextStep == 0)
            m_nextBlock = makeBlock();
        if (const int problem = submit(m_steps[m_nextStep])) {
            m_isSystemFull = true;
            handleSubmitError(problem);
            return;
        }
        m_nextStep = (m_nextStep + 1) % m_steps.size();
    }
}

std::shared_ptr<U3VStream::Block> U3VStream::makeBlock() const {
    auto block = std::make_shared<Block>();
    // The last payload transfer may be one packet longer than the payload.
    const std::uint64_t size = std::max<std::uint64_t>(m_blockSize, bufferSize()) + packetSize;
    block->image = boost::make_shared<Common::BufferAligned>(std::uint32_t(size));
    block->leader.resize(m_steps.front().length);
    block->trailer.resize(m_steps.back().length);
    return block;
}

int U3VStream::submit(const Step& step) {
    // Allocate this before submitting the transfer, because there may be no memory. It is moved to
    // `m_inFlight` only if submitting succeeds.
    std::list<Transfer> sent;
    Transfer& transfer = sent.emplace_back(*this, m_nextBlock, step);
    transfer.self = sent.begin();
    std::uint8_t* const data = step.kind == Kind::Leader    ? m_nextBlock->leader.data()
                               : step.kind == Kind::Payload ? m_nextBlock->image->getData(step.offset)
                                                            : m_nextBlock->trailer.data();
    libusb_fill_bulk_transfer(transfer.usb, m_device->handle(), m_device->endpoints().stream, data,
                              int(step.length), onTransferEnd, &transfer,
                              unsigned(std::max(m_settings.transferTimeout, 0)));
    // The last payload transfer may end before its buffer is full.
    const bool isFilled = step.kind == Kind::Payload && step.offset + step.length <= m_payloadSize;
    if (isFilled && !m_settings.allowShortTransfers)
        transfer.usb->flags |= LIBUSB_TRANSFER_SHORT_NOT_OK;
    if (const int problem = libusb_submit_transfer(transfer.usb))
        return problem;
    m_inFlight.splice(m_inFlight.end(), sent);
    m_bytesInFlight += step.length;
    m_lastProgress = steady_clock::now();
    return 0;
}

void U3VStream::handleSubmitError(int problem) {
    if (problem == LIBUSB_ERROR_NO_DEVICE) {
        m_device->setUnplugged();
        beginRestart();
    } else if (problem == LIBUSB_ERROR_NO_MEM) {
        if (m_inFlight.empty() && !std::exchange(m_hasReportedMemoryShortage, true))
            sendLogMessage(CameraServices::Error, "The system has no room for the camera's pictures.",
                           QString("A picture takes %1 MB, and the system's limit for all USB devices is too "
                                   "low. %2 raises it to 1000 MB when it installs a camera. For more, run as "
                                   "root: echo 2000 > /sys/module/usbcore/parameters/usbfs_memory_mb")
                               .arg((m_blockSize >> 20) + 1)
                               .arg(usbSetupProgram()));
    } else {
        m_services.logVerbose(QString("VRQ: ERROR firing off async transfer call! : %1 : %2")
                                  .arg(problem)
                                  .arg(libusb_error_name(problem)));
        if (!m_settings.restartOnReadError)
            return;
        if (m_settings.logAcquisitionReadError)
            sendLogMessage(CameraServices::Error, "LIBUSB ERROR",
                           QString("VRQ: Libusb error reading asynchronous transfer! : %1 : %2 : %3")
                               .arg(m_device->label())
                               .arg(problem)
                               .arg(libusb_error_name(problem)));
        beginRestart();
    }
}

// Received data

void U3VStream::onTransferEnd(libusb_transfer* usb) {
    auto& transfer = *static_cast<Transfer*>(usb->user_data);
    U3VStream& stream = transfer.stream;
    const std::lock_guard lock(stream.m_mutex);
    if (usb->status == LIBUSB_TRANSFER_NO_DEVICE)
        stream.m_device->setUnplugged();
    if (stream.m_isReceiving && !stream.m_isStopping && !stream.m_isStalled)
        stream.takeTransfer(transfer);
    stream.m_lastProgress = steady_clock::now();
    stream.m_isSystemFull = false;
    stream.m_bytesInFlight -= transfer.step.length;
    stream.m_inFlight.erase(transfer.self);
    // Notify while the lock is held, because the stream may be destroyed once no transfer is in flight.
    stream.m_changed.notify_all();
}

void U3VStream::takeTransfer(const Transfer& transfer) {
    const libusb_transfer& usb = *transfer.usb;
    Block& block = *transfer.block;
    const std::uint64_t size = usb.actual_length;
    if (isStall(transfer))
        return beginRestart();
    switch (transfer.step.kind) {
    case Kind::Leader:
        // If this isn't a leader, the data no longer matches the queued transfers.
        if (!readLeader(block, int(size)))
            beginRestart();
        break;
    case Kind::Payload: {
        const std::uint64_t imageSize = bufferSize() + block.padding.size();
        if (const std::uint64_t sent = endBeforeTrailer(transfer); sent >= imageSize) {
            m_sentPayload.size = sent;
            return beginRestart();
        }
        const std::uint64_t wanted = std::min<std::uint64_t>(transfer.step.offset + usb.length, imageSize);
        const std::uint64_t end = transfer.step.offset + size;
        block.receivedBytes += size;
        if (end >= wanted)
            break;
        block.isDamaged = true;
        std::memset(block.image->getData(end), 0, wanted - end);
        break;
    }
    case Kind::EmptyPacket:
        break;
    case Kind::Trailer:
        if (block.isDamaged) {
            const auto imageSize = std::size_t(bufferSize());
            const std::uint32_t rows = sentRows(block.trailer, size, block.receivedBytes);
            if (block.padding.isEarlyEnd(rows, block.receivedBytes, imageSize)) {
                // Chunk data may follow the rows.
                block.padding.clearUnsentRows(block.image->getData(), rows, imageSize);
                block.isDamaged = false;
            }
        }
        if (block.isDamaged && !(isHandOverMode() && handOverOptions().includesIncomplete))
            countDrops(1);
        else
            m_complete.push_back(transfer.block);
    }
}

/// Some cameras announce more than they send, and don't mark the end of the payload. Its last transfer then
/// contains the trailer, too. Returns the trailer's offset in the picture, or 0 if there is none.
std::uint64_t U3VStream::endBeforeTrailer(const Transfer& transfer) {
    // The trailer begins a new packet. Packets have 1,024 bytes, or 512 over USB 2.
    constexpr int packet = 512, minSize = 28;
    const libusb_transfer& usb = *transfer.usb;
    const int begin = usb.actual_length / packet * packet;
    const bool isThere = usb.actual_length < usb.length && usb.actual_length - begin >= minSize &&
                         qFromLittleEndian<std::uint32_t>(usb.buffer + begin) == trailerMagic;
    return isThere ? transfer.step.offset + std::uint64_t(begin) : 0;
}

bool U3VStream::isStall(const Transfer& transfer) {
    constexpr std::ptrdiff_t maxDamagedPictures = 5;
    const libusb_transfer& usb = *transfer.usb;
    const Kind kind = transfer.step.kind;
    const bool isEmpty = usb.actual_length == 0;
    const bool isEmptyPacket = isEmpty && usb.status == LIBUSB_TRANSFER_COMPLETED;
    if (kind == Kind::Trailer && isEmptyPacket)
        m_endsEmpty = true;
    // Only the transfer that should end with the empty packet is longer than the payload.
    const bool hasDataAfterPayload =
        kind == Kind::Payload && transfer.step.offset + std::uint64_t(usb.actual_length) > m_blockSize;
    if (hasDataAfterPayload || (kind == Kind::EmptyPacket && !isEmpty))
        m_endsEmpty = false;
    if (kind == Kind::Payload)
        m_consecutiveErrors = usb.status == LIBUSB_TRANSFER_ERROR ? m_consecutiveErrors + 1 : 0;
    return usb.status == LIBUSB_TRANSFER_STALL || hasDataAfterPayload ||
           (kind == Kind::EmptyPacket ? !isEmptyPacket : isEmpty) ||
           m_consecutiveErrors >=
               maxDamagedPictures * std::ranges::count(m_steps, Kind::Payload, &Step::kind);
}

/// Returns false if the data isn't a leader.
bool U3VStream::readLeader(Block& block, int size) {
    constexpr std::uint32_t magic = 0x4C563355;
    constexpr int idOffset = 8, ownFields = 16, timeOffset = 20, minSize = 28;
    const std::uint8_t* const bytes = block.leader.data();
    if (size < minSize || qFromLittleEndian<std::uint32_t>(bytes) != magic)
        return false;
    const auto id = qFromLittleEndian<std::uint64_t>(bytes + idOffset);
    if (m_lastBlockId && id > *m_lastBlockId + 1)
        countDrops(id - *m_lastBlockId - 1);
    m_lastBlockId = id;

    block.cameraTicks = qFromLittleEndian<std::uint64_t>(bytes + timeOffset);
    block.hostTime = m_services.hostTime();
    if (m_settings.useCameraTimestamp)
        block.hostTime = std::uint64_t(
            m_clock.timeOf(block.cameraTicks, Common::Timestamp(std::int64_t(block.hostTime))).ticks());

    const RowPadding padding = RowPadding::fromLeader({bytes + ownFields, std::size_t(size - ownFields)},
                                                      std::endian::little, std::size_t(bufferSize()));
    if (bufferSize() + padding.size() <= m_blockSize)
        block.padding = padding;
    return true;
}

void U3VStream::countDrops(std::uint64_t count) {
    if (m_problems.droppedFrames == 0 && m_settings.logFrameDrops)
        sendLogMessage(CameraServices::Warning, "At least one frame has been dropped. ",
                       "Total frame drops will be displayed when streaming is stopped.");
    m_problems.droppedFrames += count;
    countLostFrames(count);
}

void U3VStream::beginRestart() {
    if (std::exchange(m_isStalled, true))
        return;
    ++m_problems.restarts;
    emit sigStartReconnect();
}

U3VStream::Problems U3VStream::takeProblems() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_problems, {});
}
