/*
 * Captures pictures from a V4L2 device into buffers that the driver shares with this process
 * through `mmap`. The constructor requests and maps the buffers, queues all of them and starts
 * streaming. After that, `next` waits for a filled buffer, `fetch` takes it out of the queue and
 * checks it, and `requeueBuffer` hands it back once the caller is done. Faults are tracked by
 * `m_hasFailed`, which makes the following `next` restart the device, and by `m_restartDeadline`,
 * which turns a silent device into a fault.
 */
#include "supplementary/devicedrivers/dshowcam/video_stream.h"

#include "supplementary/devicedrivers/common/problem.h"

#include <algorithm>
#include <cerrno>

#include <sys/mman.h>
#include <unistd.h>

namespace DirectShow {

using namespace std::chrono;
using DeviceDriver::Problem;

namespace {

// This is only a request. The driver may grant another number, so the rest of the code goes by
// `request.count` and `m_buffers.size()`.
constexpr std::uint32_t bufferCount = 8;
/// If no pictures arrive for this long after a fault, the device must be restarted.
constexpr auto timeoutAfterFault = 1s;
/// The same applies after all buffers were full, because a fault can't be detected then. At other times there
/// is no such limit, because the device may be waiting for a trigger.
constexpr auto timeoutAfterFullQueue = 3s;

/// Size of the unused memory after each buffer. FFmpeg's scaler reads a few bytes beyond the end of a
/// picture, which may be the end of its memory page.
std::size_t spareSize() {
    return static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
}

// Unset fields must be zero. The default index is for `VIDIOC_DQBUF`, where the driver fills in
// the index itself.
v4l2_buffer videoBuffer(std::uint32_t index = 0) {
    v4l2_buffer buffer{};
    buffer.index = index;
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_MMAP;
    return buffer;
}

[[noreturn]] void failToStart(int error) {
    throw Problem{"An error occured while attempting to start the grab operation.\nReason: " +
                  captureProblem(error)};
}

// `EIO` also stands for a device that has stayed silent beyond its restart deadline.
Problem grabProblem(int error) {
    if (error == ENODEV)
        return {"The device has been unplugged. Plug it into the same socket again."};
    if (error == EIO)
        return {"An error occured while attempting to grab a frame.\n"
                "Reason: A transfer from the device has failed. Some pictures are missing."};
    return {"An error occured while attempting to grab a frame.\nReason: " + captureProblem(error)};
}

} // namespace

VideoStream::VideoStream(const VideoNode& node) : m_node(node) {
    try {
        prepare();
        start();
    } catch (...) {
        // The destructor doesn't run if the constructor throws, so buffers that are already mapped
        // must be released here.
        release();
        throw;
    }
}

VideoStream::~VideoStream() {
    release();
}

void VideoStream::prepare() {
    v4l2_requestbuffers request{};
    request.count = bufferCount;
    request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    request.memory = V4L2_MEMORY_MMAP;
    if (const int error = m_node.request(VIDIOC_REQBUFS, &request))
        failToStart(error);
    for (std::uint32_t i = 0; i < request.count; ++i) {
        v4l2_buffer buffer = videoBuffer(i);
        if (const int error = m_node.request(VIDIOC_QUERYBUF, &buffer))
            failToStart(error);
        // Reserves the buffer's address range plus one page. The second `mmap` then replaces the
        // front part with the device's memory, and the last page stays readable. With pages of
        // 4096 bytes, a buffer of 614400 bytes reserves 618496.
        void* const memory =
            mmap(nullptr, buffer.length + spareSize(), PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory == MAP_FAILED)
            failToStart(errno);
        // Stored before the second mapping, so that `release` also unmaps this range if that
        // mapping fails.
        m_buffers.push_back({memory, buffer.length});
        if (mmap(memory, buffer.length, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, m_node.descriptor(),
                 buffer.m.offset) == MAP_FAILED)
            failToStart(errno);
    }
}

void VideoStream::start() {
    m_nextSequence.reset();
    m_restartDeadline.reset();
    m_olderPictures = 0;
    for (std::uint32_t i = 0; i < m_buffers.size(); ++i) {
        v4l2_buffer buffer = videoBuffer(i);
        if (const int error = m_node.request(VIDIOC_QBUF, &buffer))
            failToStart(error);
    }
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (const int error = m_node.request(VIDIOC_STREAMON, &type))
        failToStart(error);
    // Cleared only once the device is streaming. If a restart from `next` throws, the following
    // call tries again.
    m_hasFailed = false;
}

void VideoStream::restart() {
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    // Stopping the stream takes all buffers out of the driver's queues. Otherwise `start` couldn't
    // queue them again.
    m_node.request(VIDIOC_STREAMOFF, &type);
    start();
}

void VideoStream::release() {
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    // Errors are ignored from here on, because this also runs in the destructor. The stream must
    // stop before its memory is unmapped, and a request for 0 buffers finally frees them.
    m_node.request(VIDIOC_STREAMOFF, &type);
    for (const Buffer& buffer : m_buffers)
        munmap(buffer.bytes, buffer.size + spareSize());
    // Other programs can't use the device, and its format can't be changed, until the buffers are released.
    v4l2_requestbuffers none{};
    none.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    none.memory = V4L2_MEMORY_MMAP;
    m_node.request(VIDIOC_REQBUFS, &none);
}

std::optional<VideoStream::Picture> VideoStream::next(Time end, const Common::WakeUpEvent& wakeUp) {
    if (m_hasFailed)
        restart();
    for (;;) {
        // Rounded up, because a wait that ends just before the restart deadline would return
        // nothing instead of reporting the fault. If 0.4 ms are left, the wait takes 1 ms.
        const auto left =
            ceil<milliseconds>(std::min(end, m_restartDeadline.value_or(end)) - steady_clock::now());
        if (wakeUp.waitUntilReadable(m_node.descriptor(), std::clamp(left, 0ms, milliseconds(1h)))) {
            if (const auto picture = fetch())
                return picture;
        } else if (m_restartDeadline && steady_clock::now() >= *m_restartDeadline) {
            // Reached only if nothing is readable, so pictures that are already in the queue are
            // still delivered after the deadline.
            m_hasFailed = true;
            throw grabProblem(EIO);
        } else {
            return {};
        }
        // Without this check, a series of damaged pictures could hold the caller beyond `end`.
        if (steady_clock::now() >= end)
            return {};
    }
}

/// Returns nothing if the picture was damaged, or if the device has discarded it.
std::optional<VideoStream::Picture> VideoStream::fetch() {
    v4l2_buffer buffer = videoBuffer();
    if (const int error = m_node.request(VIDIOC_DQBUF, &buffer)) {
        if (error == EAGAIN)
            return {};
        // Restarting can't bring back an unplugged device, so only other errors lead to a restart.
        m_hasFailed = error != ENODEV;
        throw grabProblem(error);
    }
    if (buffer.index >= m_buffers.size())
        throw grabProblem(EIO);
    const Buffer& mapped = m_buffers[buffer.index];
    Picture picture{.bytes = static_cast<const std::uint8_t*>(mapped.bytes),
                    .size = std::min<std::size_t>(buffer.bytesused, mapped.size),
                    .time = {},
                    .buffer = buffer.index,
                    .lostBefore = 0};
    if (buffer.flags & V4L2_BUF_FLAG_ERROR) {
        // Keeps the earlier deadline, so that further damaged pictures don't postpone it. With
        // damage at 0 s and 0.5 s, the device still has to deliver by 1 s.
        m_restartDeadline =
            std::min<Time>(m_restartDeadline.value_or(Time::max()), steady_clock::now() + timeoutAfterFault);
        // The caller never sees this picture, so nobody else would return its buffer.
        requeueBuffer(picture);
        return {};
    }
    m_restartDeadline.reset();
    // The picture just fetched is no longer in the queue but is as old as the others, hence the 1.
    // With 6 others, this and the next 6 undamaged pictures each renew the deadline, and the one
    // after them clears it.
    if (const std::size_t others = picturesInFullQueue())
        m_olderPictures = others + 1;
    if (m_olderPictures > 0) {
        --m_olderPictures;
        m_restartDeadline = steady_clock::now() + timeoutAfterFullQueue;
    }
    // Some devices don't number their pictures.
    if (m_nextSequence && buffer.sequence - *m_nextSequence < 1u << 31)
        picture.lostBefore = buffer.sequence - *m_nextSequence;
    // Damaged pictures don't get here, so they count as lost. If 7 is intact, 8 damaged and 9
    // intact, `lostBefore` is 1. For a device that always reports 0, the unsigned difference 0 - 1
    // is above the limit of 2^31 and is ignored.
    m_nextSequence = buffer.sequence + 1;

    // Some devices report 0, or the time of another clock.
    const Time time(seconds(buffer.timestamp.tv_sec) + microseconds(buffer.timestamp.tv_usec));
    // Comparable because `steady_clock` is the monotonic clock on Linux.
    const auto age = steady_clock::now() - time;
    if ((buffer.flags & V4L2_BUF_FLAG_TIMESTAMP_MASK) == V4L2_BUF_FLAG_TIMESTAMP_MONOTONIC && age > -1s &&
        age < 1min)
        picture.time = time;
    return picture;
}

// A queued buffer is one the device can still fill, so a single one means that the queue isn't
// full. Buffers held by the caller are neither queued nor done and aren't counted. A failed query
// also gives 0.
std::size_t VideoStream::picturesInFullQueue() const {
    std::size_t count = 0;
    for (std::uint32_t i = 0; i < m_buffers.size(); ++i) {
        v4l2_buffer buffer = videoBuffer(i);
        if (m_node.request(VIDIOC_QUERYBUF, &buffer) != 0 || (buffer.flags & V4L2_BUF_FLAG_QUEUED))
            return 0;
        count += (buffer.flags & V4L2_BUF_FLAG_DONE) != 0;
    }
    return count;
}

// Uses only the index and changes no member, so another thread may call it while `next` is
// waiting.
void VideoStream::requeueBuffer(const Picture& picture) {
    v4l2_buffer buffer = videoBuffer(picture.buffer);
    m_node.request(VIDIOC_QBUF, &buffer);
}

} // namespace DirectShow
