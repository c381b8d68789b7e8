#include "software/file_export_filters/reelfile/video_library_file.h"

#include "common/system/file.h"
#include "common/system/raise.h"
#include "software/file_export_filters/reelfile/file_layout.h"

#include <QFile>
#include <QTemporaryFile>

#include <algorithm>
#include <cerrno>
#include <ctime>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

VideoLibraryFile::~VideoLibraryFile() {
    if (m_descriptor >= 0)
        ::close(m_descriptor);
}

void VideoLibraryFile::create() {
    const auto make = [this] {
        return m_descriptor = ::open(QFile::encodeName(m_path), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    };
    // Some network folders don't allow changes to existing files.
    if (make() < 0 && errno == ENOTSUP && isUnused()) {
        remove();
        make();
    }
    if (m_descriptor < 0)
        fail("create", errno);
    m_isWritable = true;
    if (!lockForWriting())
        Common::raiseUnlogged(Common::text("Failed to create \"", m_path.toStdString(), "\". It is in use."));
    cutAt(0);
}

bool VideoLibraryFile::isUnused() const {
    VideoLibraryFile file(m_path);
    return file.open() && file.lockForWriting();
}

bool VideoLibraryFile::open() {
    const QByteArray name = QFile::encodeName(m_path);
    m_descriptor = ::open(name, O_RDWR | O_CLOEXEC);
    m_isWritable = m_descriptor >= 0;
    if (!m_isWritable && (errno == EACCES || errno == EROFS || errno == EPERM || errno == ENOTSUP))
        m_descriptor = ::open(name, O_RDONLY | O_CLOEXEC);
    if (m_descriptor < 0)
        fail("open", errno);
    // If another computer has continued writing the file, the system may still remember its old size.
    struct statx status;
    ::statx(m_descriptor, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_SIZE, &status);
    return lockForReading();
}

bool VideoLibraryFile::lock(int kind) {
    int result;
    do
        result = ::flock(m_descriptor, kind | LOCK_NB);
    while (result != 0 && errno == EINTR);
    // Some drives don't support locks. Treat the file as unlocked there.
    return result == 0 || errno != EWOULDBLOCK;
}

bool VideoLibraryFile::lockForWriting() {
    return lock(LOCK_EX);
}

bool VideoLibraryFile::lockForReading() {
    return lock(LOCK_SH);
}

std::uint64_t VideoLibraryFile::size() const {
    struct stat status;
    if (::fstat(m_descriptor, &status) != 0)
        fail("read", errno);
    return std::uint64_t(status.st_size);
}

bool VideoLibraryFile::hasJustChanged() const {
    constexpr std::time_t hour = 3600;
    // The clock of a server may be wrong. A new file on the same drive shows its current time.
    QTemporaryFile clock(m_path);
    struct stat now {};
    struct stat file {};
    if (!clock.open() || ::fstat(clock.handle(), &now) != 0)
        now.st_mtime = std::time(nullptr);
    return ::fstat(m_descriptor, &file) != 0 || now.st_mtime - file.st_mtime < hour;
}

bool VideoLibraryFile::read(std::uint64_t position, void* data, std::uint64_t size) const {
    if (m_isCanceled) {
        errno = ECANCELED;
        return false;
    }
    // The system itself only reads ahead when reading forward. Without this, each step back would have to
    // wait for the drive.
    constexpr std::uint64_t stretchSize = 4 * 1024 * 1024;
    const std::uint64_t stretch = position / stretchSize;
    if (m_lastStretch.exchange(stretch) == stretch + 1)
        ::posix_fadvise(m_descriptor, off_t(stretch * stretchSize), stretchSize, POSIX_FADV_WILLNEED);

    auto* next = static_cast<char*>(data);
    while (size > 0) {
        const ssize_t count = ::pread(m_descriptor, next, size, off_t(position));
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return false;
        next += count;
        position += std::uint64_t(count);
        size -= std::uint64_t(count);
    }
    return true;
}

void VideoLibraryFile::write(std::uint64_t position, const void* data, std::uint64_t size,
                             std::uint64_t* end) {
    const auto* next = static_cast<const char*>(data);
    // Some drives reject long writes. A full drive accepts only as much as fits.
    std::uint64_t maxWriteSize = size;
    while (size > 0) {
        if (end)
            *end = position;
        const ssize_t count = ::pwrite(m_descriptor, next, std::min(maxWriteSize, size), off_t(position));
        if (count > 0) {
            next += count;
            position += std::uint64_t(count);
            size -= std::uint64_t(count);
            continue;
        }
        const int error = count == 0 ? ENOSPC : errno;
        if (error == EINTR)
            continue;
        // Network folders that were opened by the desktop return the second error.
        if ((error == EINVAL || error == ENOTSUP) && m_isDirect)
            setDirect(false);
        else if (maxWriteSize > FileLayout::blockUnit)
            maxWriteSize = FileLayout::roundUp(std::min(maxWriteSize, size) / 2);
        else
            fail("write", error);
    }
    if (end)
        *end = position;
}

void VideoLibraryFile::setDirect(bool direct) {
    const int flags = ::fcntl(m_descriptor, F_GETFL);
    const bool isSet = ::fcntl(m_descriptor, F_SETFL, direct ? flags | O_DIRECT : flags & ~O_DIRECT) == 0;
    m_isDirect = direct && isSet;
}

bool VideoLibraryFile::reserve(std::uint64_t begin, std::uint64_t end) {
    return ::fallocate(m_descriptor, 0, off_t(begin), off_t(end - begin)) == 0 && hasReservedSpace();
}

bool VideoLibraryFile::hasReservedSpace() const {
    // Some drives store black pictures as holes, which need no space.
    struct stat status;
    return ::fstat(m_descriptor, &status) == 0 && status.st_size > 0 &&
           status.st_blocks * 512 >= status.st_size &&
           ::lseek(m_descriptor, status.st_size - 1, SEEK_HOLE) == status.st_size - 1;
}

std::uint64_t VideoLibraryFile::writtenEnd(std::uint64_t begin) const {
    // After a gap has been read, for example to copy the file, the system's cache makes it look as if it had
    // been written.
    ::posix_fadvise(m_descriptor, 0, 0, POSIX_FADV_DONTNEED);
    const off_t gap = hasReservedSpace() ? ::lseek(m_descriptor, off_t(begin), SEEK_HOLE) : -1;
    return gap < 0 ? size() : std::uint64_t(gap);
}

void VideoLibraryFile::startSync() {
    ::sync_file_range(m_descriptor, 0, 0, SYNC_FILE_RANGE_WRITE);
}

void VideoLibraryFile::sync() {
    if (const std::string reason = Common::File::sync(m_descriptor); !reason.empty())
        fail("write", reason);
}

void VideoLibraryFile::cutAt(std::uint64_t size) {
    if (::ftruncate(m_descriptor, off_t(size)) != 0)
        fail("write", errno);
}

void VideoLibraryFile::remove() {
    if (!QFile::remove(m_path))
        fail("remove", errno);
}

void VideoLibraryFile::fail(const char* operation, int error) const {
    fail(operation, Common::File::errorText(std::uint32_t(error)));
}

void VideoLibraryFile::fail(const char* operation, const std::string& reason) const {
    Common::raiseUnlogged(
        Common::text("Failed to ", operation, " \"", m_path.toStdString(), "\". ", reason, "."));
}
