/*
 * Answers the V4L2 requests of a program for one opened simulated webcam. `request` catches up
 * with the time since the previous call, lets `handleRequest` do the work and then sets the timer,
 * so that polling the descriptor shows the new state. Buffers move from `m_empty`, where the
 * program queues them, to `m_filled` when a picture is due, and `fetch` writes the pixels and
 * hands them back. Format, controls and input are kept in the webcam and shared by its openings,
 * whereas buffers and streaming state belong to a single opening.
 */
#include "tests/supplementary/devicedrivers/dshowcam/simulation/open_webcam.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include <poll.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/timerfd.h>
#include <unistd.h>

using namespace std::chrono;

// It's recursive because functions that lock it call each other, for example `changeSignal` calls
// `fail`.
std::recursive_mutex OpenWebcam::mutex;

namespace {

template <std::size_t size>
void setText(std::uint8_t (&field)[size], const std::string& text) {
    std::memcpy(field, text.c_str(), std::min(text.size() + 1, size));
}

// Returns 0 for compressed pictures, which have no fixed row length. Callers must treat this case
// separately when they calculate sizes.
std::uint32_t bytesPerPixel(std::uint32_t pixelFormat) {
    switch (pixelFormat) {
    case V4L2_PIX_FMT_MJPEG:
        return 0;
    case V4L2_PIX_FMT_GREY:
    case V4L2_PIX_FMT_SRGGB8:
        return 1;
    case V4L2_PIX_FMT_BGR24:
        return 3;
    default:
        return 2;
    }
}

std::size_t pageSize() {
    return static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
}

template <typename T>
T& as(void* argument) {
    return *static_cast<T*>(argument);
}

} // namespace

OpenWebcam::OpenWebcam(std::shared_ptr<SimulatedWebcam> webcam, bool waits)
    : m_webcam(std::move(webcam)),
      m_waits(waits),
      m_timer(timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC)) {}

// A request for no buffers stops the stream and releases the memory. The system call bypasses the
// `close` that the simulation defines itself.
OpenWebcam::~OpenWebcam() {
    v4l2_requestbuffers none{};
    allocate(none);
    syscall(SYS_close, m_timer);
}

int OpenWebcam::request(unsigned long code, void* argument) {
    std::unique_lock lock(mutex);
    makeUpForTime();
    int error = m_webcam->m_isUnplugged ? ENODEV : handleRequest(code, argument);
    // EAGAIN means that no picture is ready. The mutex is released while waiting, as otherwise no
    // other thread could queue a buffer, send pictures or unplug the webcam. Any of this may have
    // happened meanwhile, so the time is simulated and the plug checked again before the next
    // attempt.
    while (error == EAGAIN && m_waits) {
        lock.unlock();
        pollfd timer{m_timer, POLLIN, 0};
        poll(&timer, 1, -1);
        lock.lock();
        makeUpForTime();
        error = m_webcam->m_isUnplugged ? ENODEV : handleRequest(code, argument);
    }
    // The request may have changed what comes next. After the last filled buffer was fetched, for
    // example, the timer must wait for the next picture instead of staying expired.
    setTimer();
    return error;
}

int OpenWebcam::handleRequest(unsigned long code, void* argument) {
    SimulatedWebcam& webcam = *m_webcam;
    // Format and input must not change while buffers exist: `bufferSize` depends on the mode, so
    // the offsets given to the program would no longer fit.
    const bool isInUse = webcam.isBusy || m_bufferCount > 0;
    switch (code) {
    case VIDIOC_QUERYCAP: {
        auto& capability = as<v4l2_capability>(argument);
        capability = {};
        setText(capability.driver, "simulated");
        setText(capability.card, webcam.name);
        setText(capability.bus_info, webcam.busInfo);
        // A webcam without modes poses as a device file that has only metadata.
        capability.device_caps =
            webcam.modes.empty() ? V4L2_CAP_META_CAPTURE : V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
        if (webcam.usesMediaController)
            capability.device_caps |= V4L2_CAP_IO_MC;
        // These are the capabilities of all device files together.
        capability.capabilities = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING | V4L2_CAP_DEVICE_CAPS;
        return 0;
    }
    case VIDIOC_ENUM_FMT:
        return listFormat(as<v4l2_fmtdesc>(argument));
    case VIDIOC_ENUM_FRAMESIZES:
        return listSize(as<v4l2_frmsizeenum>(argument));
    case VIDIOC_ENUM_FRAMEINTERVALS:
        return listInterval(as<v4l2_frmivalenum>(argument));
    case VIDIOC_G_FMT:
        describe(mode(), as<v4l2_format>(argument));
        return 0;
    case VIDIOC_TRY_FMT:
        describe(nearestMode(as<v4l2_format>(argument)), as<v4l2_format>(argument));
        return 0;
    case VIDIOC_S_FMT:
        if (isInUse)
            return EBUSY;
        webcam.m_mode = nearestMode(as<v4l2_format>(argument));
        describe(webcam.m_mode, as<v4l2_format>(argument));
        return 0;
    case VIDIOC_G_PARM:
    // Both requests give the same answer, because the rate is fixed by the mode and a wanted one
    // is ignored. A rate of 30 is reported as 1/30 second per picture.
    case VIDIOC_S_PARM: {
        if (!webcam.hasFrameRate)
            return ENOTTY;
        auto& capture = as<v4l2_streamparm>(argument).parm.capture;
        capture = {};
        capture.capability = V4L2_CAP_TIMEPERFRAME;
        capture.timeperframe = {1, mode().rate};
        return 0;
    }
    case VIDIOC_REQBUFS:
        return webcam.isBusy ? EBUSY : allocate(as<v4l2_requestbuffers>(argument));
    case VIDIOC_QUERYBUF:
    case VIDIOC_QBUF: {
        auto& buffer = as<v4l2_buffer>(argument);
        // A buffer that is already queued is refused, as it would be in `m_empty` twice and could
        // receive two pictures at once.
        const bool isQueued = std::find(m_empty.begin(), m_empty.end(), buffer.index) != m_empty.end();
        if (buffer.index >= m_bufferCount || (isQueued && code == VIDIOC_QBUF))
            return EINVAL;
        if (code == VIDIOC_QBUF) {
            // Overwrite the buffer, so that tests notice if the driver still reads it.
            std::memset(m_pixels + buffer.index * bufferSize(), 0x55, bufferSize());
            m_empty.push_back(buffer.index);
        }
        describeBuffer(buffer);
        return 0;
    }
    case VIDIOC_DQBUF:
        return fetch(as<v4l2_buffer>(argument));
    case VIDIOC_STREAMON:
        if (webcam.isBusy)
            return EBUSY;
        // The webcam can refuse to start. This is checked first, so that an error leaves the
        // streaming state as it was.
        if (const int error = webcam.startError(mode()))
            return error;
        start();
        return 0;
    case VIDIOC_STREAMOFF:
        stop();
        return 0;
    case VIDIOC_QUERYCTRL:
        return describeControl(as<v4l2_queryctrl>(argument));
    case VIDIOC_QUERYMENU: {
        auto& menu = as<v4l2_querymenu>(argument);
        const auto* const control = webcam.control(menu.id);
        // Menus can have gaps. "Auto Exposure" has names for 1 and 3 only, so 0 and 2 give EINVAL,
        // and the program has to go on to the next index.
        if (!control || menu.index >= control->entries.size() || !control->entries[menu.index])
            return EINVAL;
        std::strcpy(reinterpret_cast<char*>(menu.name), control->entries[menu.index]);
        return 0;
    }
    case VIDIOC_G_CTRL:
    case VIDIOC_S_CTRL: {
        auto& value = as<v4l2_control>(argument);
        auto* const control = webcam.control(value.id);
        if (!control)
            return EINVAL;
        // A locked control can still be read. The assignment below works in both directions: into
        // the control when setting, into the program's structure when getting.
        if (code == VIDIOC_S_CTRL && isLocked(*control))
            return EACCES;
        (code == VIDIOC_S_CTRL ? control->value : value.value) =
            code == VIDIOC_S_CTRL ? value.value : control->value;
        return 0;
    }
    case VIDIOC_ENUMINPUT: {
        auto& input = as<v4l2_input>(argument);
        if (input.index >= webcam.inputs.size())
            return EINVAL;
        setText(input.name, webcam.inputs[input.index]);
        return 0;
    }
    case VIDIOC_G_INPUT:
        as<std::uint32_t>(argument) = webcam.m_input;
        return 0;
    case VIDIOC_S_INPUT:
        if (isInUse)
            return EBUSY;
        if (as<std::uint32_t>(argument) >= webcam.inputs.size())
            return EINVAL;
        webcam.m_input = as<std::uint32_t>(argument);
        return 0;
    default:
        return handleSignalRequest(code, argument);
    }
}

// Handles what concerns the video signal of capture devices. A webcam without standards and signal
// error answers ENOTTY to everything that arrives here, which includes requests unknown to
// `handleRequest`.
int OpenWebcam::handleSignalRequest(unsigned long code, void* argument) {
    SimulatedWebcam& webcam = *m_webcam;
    const auto& standards = webcam.standards;
    if (!standards.empty() && code == VIDIOC_ENUMSTD) {
        auto& standard = as<v4l2_standard>(argument);
        if (standard.index >= standards.size())
            return EINVAL;
        standard.id = standards[standard.index].id;
        setText(standard.name, standards[standard.index].name);
        return 0;
    }
    if (!standards.empty() && (code == VIDIOC_G_STD || code == VIDIOC_S_STD)) {
        // The standard is remembered per input. The first request for an input enters the first
        // standard of the list, even if the program only reads it.
        v4l2_std_id& chosen = webcam.m_standards.try_emplace(webcam.m_input, standards[0].id).first->second;
        (code == VIDIOC_S_STD ? chosen : as<v4l2_std_id>(argument)) =
            code == VIDIOC_S_STD ? as<v4l2_std_id>(argument) : chosen;
        return 0;
    }
    if (webcam.signalError && code == VIDIOC_G_DV_TIMINGS)
        return 0;
    return webcam.signalError && code == VIDIOC_QUERY_DV_TIMINGS ? webcam.signalError : ENOTTY;
}

// Formats

int OpenWebcam::listFormat(v4l2_fmtdesc& format) const {
    std::vector<std::uint32_t> formats;
    for (const auto& mode : m_webcam->modes) {
        // Several modes can share a pixel format, but the program expects each format once. The
        // modes MJPEG, YUYV and MJPEG give index 0 and 1, and index 2 ends the list with EINVAL.
        if (std::find(formats.begin(), formats.end(), mode.pixelFormat) == formats.end())
            formats.push_back(mode.pixelFormat);
    }
    if (format.index >= formats.size())
        return EINVAL;
    format.pixelformat = formats[format.index];
    // The four bytes of the format code are readable characters, such as "YUYV", and serve as the
    // description.
    setText(format.description, std::string(reinterpret_cast<const char*>(&format.pixelformat), 4));
    return 0;
}

int OpenWebcam::listSize(v4l2_frmsizeenum& size) const {
    if (!m_webcam->listsSizes)
        return ENOTTY;
    std::uint32_t index = 0;
    for (const auto& mode : m_webcam->modes) {
        // The index goes up only for modes of the wanted format, because `||` skips the second
        // part for others. With the modes MJPEG, YUYV and YUYV, index 1 of YUYV is the third mode.
        if (mode.pixelFormat != size.pixel_format || index++ != size.index)
            continue;
        if (m_webcam->takesAnySize) {
            size.type = V4L2_FRMSIZE_TYPE_STEPWISE;
            // The range matches the limits in `nearestMode`: even sizes from 16 up to the size of
            // the mode.
            size.stepwise = {16, mode.width, 2, 16, mode.height, 2};
            return 0;
        }
        size.type = V4L2_FRMSIZE_TYPE_DISCRETE;
        size.discrete = {mode.width, mode.height};
        return 0;
    }
    return EINVAL;
}

int OpenWebcam::listInterval(v4l2_frmivalenum& interval) const {
    for (const auto& mode : m_webcam->modes) {
        // A mode has a single rate, so any index but 0 ends the list. If the webcam takes any
        // size, the wanted size isn't compared, since it needn't be in the list.
        if (interval.index != 0 || mode.pixelFormat != interval.pixel_format ||
            (!m_webcam->takesAnySize && (mode.width != interval.width || mode.height != interval.height)))
            continue;
        interval.type = V4L2_FRMIVAL_TYPE_DISCRETE;
        interval.discrete = {1, mode.rate};
        return 0;
    }
    return EINVAL;
}

// Returns the mode in effect. The stored one may be empty after unplugging or gone from the list
// after `changeSignal`; then the first mode applies. A webcam that takes any size can have a
// stored size that isn't in the list, so there a width other than 0 is enough. The list must not
// be empty.
const SimulatedWebcam::Mode& OpenWebcam::mode() const {
    const auto& modes = m_webcam->modes;
    const bool isAvailable = std::find(modes.begin(), modes.end(), m_webcam->m_mode) != modes.end();
    return isAvailable || (m_webcam->takesAnySize && m_webcam->m_mode.width) ? m_webcam->m_mode
                                                                             : modes.front();
}

SimulatedWebcam::Mode OpenWebcam::nearestMode(const v4l2_format& wanted) const {
    const v4l2_pix_format& pixels = wanted.fmt.pix;
    const auto distance = [&](const SimulatedWebcam::Mode& mode) {
        // The large penalty makes the pixel format more important than the size. If MJPEG with
        // 640x480 is wanted, MJPEG with 1920x1080 has the distance 1280 + 600 = 1880 and wins
        // against YUYV with 640x480, which has 1,000,000.
        return std::abs(int(mode.width) - int(pixels.width)) +
               std::abs(int(mode.height) - int(pixels.height)) +
               (mode.pixelFormat == pixels.pixelformat ? 0 : 1'000'000);
    };
    const auto& modes = m_webcam->modes;
    SimulatedWebcam::Mode nearest = *std::min_element(
        modes.begin(), modes.end(), [&](const auto& a, const auto& b) { return distance(a) < distance(b); });
    if (m_webcam->takesAnySize) {
        // Sizes are rounded down to even numbers and then limited: 641 becomes 640, and 5 becomes
        // 4 and then 16.
        nearest.width = std::clamp(pixels.width / 2 * 2, 16u, nearest.width);
        nearest.height = std::clamp(pixels.height / 2 * 2, 16u, nearest.height);
    }
    return nearest;
}

void OpenWebcam::describe(const SimulatedWebcam::Mode& mode, v4l2_format& format) const {
    v4l2_pix_format& pixels = format.fmt.pix;
    pixels = {};
    pixels.width = mode.width;
    pixels.height = mode.height;
    pixels.pixelformat = mode.pixelFormat;
    pixels.field = V4L2_FIELD_NONE;
    const std::uint32_t row = mode.width * bytesPerPixel(mode.pixelFormat);
    // Compressed pictures report no row length, and their size is estimated as two bytes per
    // pixel. Without padding, YUYV with 640x480 has rows of 1280 bytes and 614,400 bytes in total.
    pixels.bytesperline = row ? row + m_webcam->rowPadding : 0;
    pixels.sizeimage = row ? pixels.bytesperline * mode.height : mode.width * mode.height * 2;
    pixels.colorspace = V4L2_COLORSPACE_SRGB;
    // This comes last, so that the webcam can change any of the values above.
    m_webcam->alterFormat(format);
}

// Controls

bool OpenWebcam::isLocked(const SimulatedWebcam::Control& control) const {
    // A locker of 0 means that the control is independent. The white balance temperature, for
    // example, is locked while the automatic white balance is 1.
    const auto* const locker = control.locker ? m_webcam->control(control.locker) : nullptr;
    return locker && locker->value == control.lockingValue;
}

int OpenWebcam::describeControl(v4l2_queryctrl& query) const {
    const bool isNext = query.id & V4L2_CTRL_FLAG_NEXT_CTRL;
    const std::uint32_t id = query.id & ~V4L2_CTRL_FLAG_NEXT_CTRL;
    for (const auto& control : m_webcam->controls) {
        // With the flag, the first control in the list with a larger id is the answer. The list
        // must therefore be sorted by id, or a program that goes through it this way would miss
        // controls.
        if (isNext ? control.id <= id : control.id != id)
            continue;
        query = {};
        query.id = control.id;
        query.type = control.type;
        setText(query.name, control.name);
        query.minimum = control.minimum;
        query.maximum = control.maximum;
        query.step = 1;
        query.flags = isLocked(control) ? V4L2_CTRL_FLAG_INACTIVE : 0;
        return 0;
    }
    return EINVAL;
}

// Pictures

std::size_t OpenWebcam::bufferSize() const {
    const std::uint32_t pixel = bytesPerPixel(mode().pixelFormat);
    const std::size_t size = (mode().width * (pixel ? pixel : 2) + m_webcam->rowPadding) * mode().height;
    // Rounds up to whole pages, because the offset of a buffer is passed to `mmap`, which takes
    // only multiples of the page size. Gray with 640x360 needs 230,400 bytes, which become 57
    // pages of 4096 bytes, or 233,472.
    return (size + pageSize() - 1) / pageSize() * pageSize();
}

// Replaces the buffers; a count of 0 just releases them. `stop` comes first, so that no queue
// refers to a buffer that is gone. The members are reset while releasing, so a repeated call
// doesn't release anything twice.
int OpenWebcam::allocate(v4l2_requestbuffers& wanted) {
    stop();
    if (m_pixels)
        munmap(std::exchange(m_pixels, nullptr), m_mappedSize);
    if (m_memory >= 0)
        syscall(SYS_close, std::exchange(m_memory, -1));
    m_bufferCount = wanted.count;
    if (m_bufferCount == 0)
        return 0;
    m_mappedSize = m_bufferCount * bufferSize();
    // Memory with a descriptor can be mapped more than once. What `fetch` writes through
    // `m_pixels` thus appears in the program's own shared mappings.
    m_memory = memfd_create("webcam", MFD_CLOEXEC);
    if (ftruncate(m_memory, static_cast<off_t>(m_mappedSize)) != 0)
        return ENOMEM;
    m_pixels = static_cast<std::uint8_t*>(map(nullptr, m_mappedSize, PROT_READ | PROT_WRITE, MAP_SHARED, 0));
    return 0;
}

void* OpenWebcam::map(void* address, std::size_t size, int protection, int flags, off_t offset) {
    // The system call is needed because the simulation replaces `mmap` itself.
    const auto mapped = [](auto... arguments) {
        return reinterpret_cast<void*>(syscall(SYS_mmap, arguments...));
    };
    // Make the page after the buffer inaccessible, because a real buffer can end there, too.
    if (!(flags & MAP_FIXED))
        address = mapped(nullptr, size + pageSize(), PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return mapped(address, size, protection, flags | MAP_FIXED, m_memory, offset);
}

void OpenWebcam::describeBuffer(v4l2_buffer& buffer) const {
    buffer.length = static_cast<std::uint32_t>(bufferSize());
    // The program passes this offset to `mmap` to get the buffer. With buffers of 614,400 bytes,
    // index 2 starts at 1,228,800.
    buffer.m.offset = static_cast<std::uint32_t>(buffer.index * bufferSize());
    buffer.flags = V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC;
    const auto isThisOne = [&](const Filled& filled) { return filled.index == buffer.index; };
    // A buffer in neither queue gets neither flag: it's in the hands of the program.
    if (std::find(m_empty.begin(), m_empty.end(), buffer.index) != m_empty.end())
        buffer.flags |= V4L2_BUF_FLAG_QUEUED;
    else if (std::any_of(m_filled.begin(), m_filled.end(), isThisOne))
        buffer.flags |= V4L2_BUF_FLAG_DONE;
}

int OpenWebcam::fetch(v4l2_buffer& buffer) {
    if (!m_isStreaming)
        return EINVAL;
    if (m_filled.empty())
        return EAGAIN;
    // The error is reported once, and not before a picture is waiting. That picture stays in the
    // queue for the next call.
    if (const int error = m_webcam->fetchError.exchange(0))
        return error;
    const Filled filled = m_filled.front();
    m_filled.pop_front();
    // A faulty buffer carries no picture, so its pixels, size and time aren't filled in.
    if (filled.isFaulty) {
        buffer.index = filled.index;
        describeBuffer(buffer);
        buffer.flags |= V4L2_BUF_FLAG_ERROR;
        return 0;
    }
    const auto& mode = this->mode();
    // The picture is made only now, so lost pictures cost no time.
    const SimulatedWebcam::Bytes picture = m_webcam->picture(mode, filled.number);
    std::uint8_t* const pixels = m_pixels + filled.index * bufferSize();
    const std::size_t row = mode.width * bytesPerPixel(mode.pixelFormat);
    const std::size_t stride = row + m_webcam->rowPadding;
    if (row == 0)
        std::memcpy(pixels, picture.data(), std::min(picture.size(), bufferSize()));
    // Copies row by row, because the picture has no padding but the buffer may have some. If the
    // picture is too short, the remaining rows keep the 0x55 from queuing.
    for (std::size_t y = 0; row != 0 && y < mode.height && (y + 1) * row <= picture.size(); ++y)
        std::memcpy(pixels + y * stride, picture.data() + y * row, row);

    buffer.index = filled.index;
    describeBuffer(buffer);
    buffer.bytesused = static_cast<std::uint32_t>(row ? stride * mode.height : picture.size());
    buffer.sequence = static_cast<std::uint32_t>(filled.number);
    const auto time = duration_cast<microseconds>(filled.time.time_since_epoch()).count();
    // Splits microseconds into seconds and the rest: 1,234,567 becomes 1 and 234,567.
    buffer.timestamp = {time / 1'000'000, time % 1'000'000};
    m_webcam->alterBuffer(buffer);
    return 0;
}

void OpenWebcam::start() {
    m_isStreaming = true;
    m_hasFailed = false;
    m_start = Clock::now();
    m_nextNumber = 0;
    makeUpForTime(); // for pictures requested before the start
}

// Filled buffers are dropped as well, so pictures that weren't fetched are lost, and the program
// has to queue its buffers again.
void OpenWebcam::stop() {
    m_isStreaming = false;
    m_empty.clear();
    m_filled.clear();
}

// The first picture is due one interval after the start: at 30 per second, number 0 comes after
// about 33 ms and number 29 after exactly one second. Calculating from the start keeps rounding
// errors from adding up.
OpenWebcam::Clock::time_point OpenWebcam::timeOf(std::uint64_t number) const {
    return m_start + nanoseconds((number + 1) * 1'000'000'000 / mode().rate);
}

// Pictures due before the failure are still delivered, so the time is simulated first. The
// remaining empty buffers then return as faulty, and no more are filled until the next `start`.
void OpenWebcam::fail() {
    makeUpForTime();
    m_hasFailed = true;
    for (const std::uint32_t index : std::exchange(m_empty, {}))
        m_filled.push_back({index, 0, {}, true});
    setTimer();
}

bool OpenWebcam::isNextDue() const {
    return m_webcam->isOnDemand ? m_nextNumber < m_webcam->m_demanded : timeOf(m_nextNumber) <= Clock::now();
}

void OpenWebcam::makeUpForTime() {
    // If there is no empty buffer, the picture is lost.
    for (; m_isStreaming && isNextDue(); ++m_nextNumber) {
        // The number goes up for lost pictures, too, which leaves a gap in the sequence. If
        // pictures 0 to 2 are due and two buffers are empty, 2 is lost and the next one is 3.
        if (m_webcam->m_deliversNoFrames || m_webcam->m_isUnplugged || m_hasFailed || m_empty.empty())
            continue;
        m_filled.push_back({m_empty.front(), m_nextNumber, timeOf(m_nextNumber)});
        m_empty.pop_front();
    }
}

// An absolute time of 1 ns is long past, so the timer expires at once when a buffer is filled, or
// when a waiting program must learn that the webcam is gone. A time of 0 switches the timer off,
// for example if pictures come on demand and none is ready.
void OpenWebcam::setTimer() {
    itimerspec time{};
    if (m_webcam->m_isUnplugged || !m_filled.empty()) {
        time.it_value.tv_nsec = 1;
    } else if (m_isStreaming && !m_webcam->m_deliversNoFrames && !m_hasFailed && !m_webcam->isOnDemand) {
        const auto next = duration_cast<nanoseconds>(timeOf(m_nextNumber).time_since_epoch()).count();
        time.it_value = {next / 1'000'000'000, next % 1'000'000'000};
    }
    timerfd_settime(m_timer, TFD_TIMER_ABSTIME, &time, nullptr);
}
