#include "common/system/file.h"

#include "common/system/raise.h"
#include "common/system/system.h"

#include <QSaveFile>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <limits>
#include <map>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace Common::File {

std::string errorText(std::uint32_t code) {
    if (code == 0)
        return "Unknown error";
    if (code == ENOENT)
        return "File not found";
    if (const char* known = strerrordesc_np(static_cast<int>(code)))
        return known;
    return text("Unknown error # ", code);
}

std::string lastErrorText() {
    return errorText(static_cast<std::uint32_t>(errno));
}

std::string sync(int descriptor) {
    // Some drives don't support this. Full and broken drives do, and return another error.
    if (::fdatasync(descriptor) != 0 && errno != EINVAL)
        return lastErrorText();
    return isDeleted(descriptor) ? "It has been deleted" : "";
}

bool isDeleted(int descriptor) {
    struct stat status;
    if (::fstat(descriptor, &status) == 0 && status.st_nlink == 0)
        return true;
    // This link contains the current path of the file, even after renaming, with a mark at the end once it is
    // deleted.
    std::error_code error;
    std::string path = std::filesystem::read_symlink(text("/proc/self/fd/", descriptor), error);
    constexpr std::string_view mark = " (deleted)";
    if (!path.ends_with(mark))
        return false;
    path.resize(path.size() - mark.size());
    return ::stat(path.c_str(), &status) != 0 && errno == ENOENT;
}

std::uint64_t availableSpace(int descriptor) {
    struct statvfs status;
    // Some network drives report that 0 of 0 bytes are free.
    if (::fstatvfs(descriptor, &status) != 0 || status.f_blocks == 0)
        return std::numeric_limits<std::int64_t>::max();
    return std::uint64_t(status.f_bavail) * status.f_frsize;
}

std::mutex& lockOf(const std::string& path) {
    static std::mutex mutex;
    // Never destroyed, because a thread may still be waiting for a drive when the program exits.
    static auto& locks = *new std::map<std::string, std::mutex>;
    std::lock_guard lock(mutex);
    return locks[path];
}

std::string syncDrive(const std::string& folder) {
    const int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        return lastErrorText();
    const std::string reason = ::syncfs(descriptor) == 0 ? "" : lastErrorText();
    ::close(descriptor);
    return reason;
}

std::uint64_t maxFileSize(int descriptor) {
    // File systems don't allow a position beyond the maximum file size. The limits that they report
    // themselves are often wrong.
    std::uint64_t maxSize = 0;
    for (std::uint64_t step = std::uint64_t(1) << 62; step > 0; step /= 2)
        if (::lseek(descriptor, off_t(maxSize + step), SEEK_SET) >= 0)
            maxSize += step;
    if (maxSize == 0) // unknown
        return std::numeric_limits<std::int64_t>::max();
    rlimit limit;
    return ::getrlimit(RLIMIT_FSIZE, &limit) == 0 ? std::min<std::uint64_t>(maxSize, limit.rlim_cur)
                                                  : maxSize;
}

BufferHandle readBuffer(const Bastra::String& path, std::uint64_t limit) {
    const auto fail = [&path](const std::string& reason) {
        raise(text("Can't read \"", path, "\". ", reason));
    };
    std::error_code error;
    const std::uint64_t size =
        std::min<std::uint64_t>(std::filesystem::file_size(path.c_str(), error), limit);
    if (error == std::errc::no_such_file_or_directory)
        raise(text("The file \"", path, "\" does not exist."));
    if (error)
        fail(error.message());
    if (size == 0)
        raise(text("The file \"", path, "\" is empty."));

    const BufferHandle buffer = Buffer::create(size);
    std::uint8_t* const data = buffer->getData(); // may throw, so call it before opening the file
    std::FILE* const file = std::fopen(path.c_str(), "rbe");
    const bool isRead = file && std::fread(data, 1, size, file) == size;
    const std::string reason = isRead ? "" : lastErrorText();
    if (file)
        std::fclose(file);
    if (!isRead)
        fail(reason);
    return buffer;
}

std::string replaceContent(const std::string& path, const void* data, std::uint64_t size) {
    System::createDirectory(std::filesystem::path(path).parent_path());
    QSaveFile file(QString::fromStdString(path));
    file.setDirectWriteFallback(true); // in case the folder is read-only
    // Without a buffer, because writing to a buffer doesn't fail if the drive is full.
    bool isWritten = file.open(QIODevice::WriteOnly | QIODevice::Unbuffered);
    for (const char* next = static_cast<const char*>(data); isWritten && size > 0;) {
        const qint64 count = file.write(next, qint64(size));
        isWritten = count > 0;
        next += count;
        size -= std::uint64_t(count);
    }
    return isWritten && file.commit() ? "" : file.errorString().toStdString();
}

void writeBufferPart(const Bastra::String& path, BufferHandle buffer, std::uint64_t limit) {
    if (!buffer)
        raise(text("Can't write \"", path, "\". There is no buffer."));
    const std::string reason =
        replaceContent(path.c_str(), buffer->getData(), std::min(buffer->getSize(), limit));
    if (!reason.empty())
        raise(text("Can't write \"", path, "\". ", reason));
}

void writeBuffer(const Bastra::String& path, BufferHandle buffer) {
    writeBufferPart(path, std::move(buffer), std::numeric_limits<std::uint32_t>::max());
}

} // namespace Common::File
