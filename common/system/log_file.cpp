#include "common/system/log_file.h"

#include "common/system/raise.h"
#include "common/system/run_in_background.h"
#include "common/system/system.h"

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <unistd.h>

namespace fs = std::filesystem;

namespace Common {
namespace {

/// If writing a record takes longer than this, callers don't wait for the drive any more until it has caught
/// up.
constexpr std::chrono::milliseconds writeTimeout(200);
constexpr std::chrono::seconds closeTimeout(2);

/// Returns the name of the source file in quotes, and the line. Removes the folder, which can have slashes or
/// backslashes.
std::string sourceText(const Log::Item& item) {
    const std::string path = item.file.c_str();
    std::string name;
    for (const char character : path.substr(path.find_last_of("/\\") + 1)) {
        if (character == '"' || character == '&')
            name += '&';
        name += character;
    }
    return text(" (\"", name, "\":", item.line, ")");
}

std::string withCarriageReturns(const std::string& lines) {
    std::string result;
    for (const char character : lines) {
        if (character == '\n')
            result += '\r';
        result += character;
    }
    return result;
}

std::string archiveStamp() {
    const DateTime now = Timestamp::now().toLocalDateTime();
    char stamp[80];
    std::snprintf(stamp, sizeof stamp, "_%04d%02d%02d_%02d%02d%02d", now.yearsSince1900 + 1900, now.month + 1,
                  now.day, now.hour, now.minute, now.second);
    return stamp;
}

} // namespace

struct LogFile::Impl {
    // Used only by the thread that writes
    fs::path path;
    std::int32_t sizeCap = 0;
    bool includeSource = false;
    bool archive = false;
    int file = -1;

    void open(int flags) {
        if (path.is_absolute())
            file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | flags, 0666);
    }
    void close() {
        if (file >= 0)
            ::close(file);
        file = -1;
    }

    void writeLine(const Log::Item& item) const {
        std::string line =
            text(item.timestamp.toLocalString(6), " \x02", Log::levelName(item.level), " \x02", item.message);
        if (includeSource && !item.file.empty() && item.line != 0)
            line += sourceText(item);
        line = withCarriageReturns(line + "\n");
        const off_t start = ::lseek(file, 0, SEEK_END);
        for (std::size_t written = 0; written < line.size();) {
            const ssize_t count = ::write(file, line.data() + written, line.size() - written);
            if (count < 0 && errno == EINTR)
                continue;
            if (count <= 0) {
                // Remove the incomplete line, because the next one would be appended to it.
                [[maybe_unused]] const int cut = ::ftruncate(file, start);
                return;
            }
            written += static_cast<std::size_t>(count);
        }
    }

    void copyAside() const {
        const fs::path archiveFolder = path.parent_path() / "Archive";
        const auto sibling = [this](const std::string& suffix) {
            return path.stem().string() + suffix + path.extension().string();
        };
        if (archive) {
            fs::create_directory(archiveFolder);
            fs::copy_file(path, archiveFolder / sibling(archiveStamp()));
        } else {
            fs::copy_file(path, path.parent_path() / sibling("_backup"),
                          fs::copy_options::overwrite_existing);
        }
    }

    /// Copies the content to another file and empties this one. If copying fails, keeps the content, and the
    /// next write tries again.
    void rotate() {
        close();
        try {
            copyAside();
            open(O_TRUNC);
        } catch (...) {
        }
        if (file < 0)
            open(0);
    }

    void write(const Log::Item& item) {
        try {
            // The file may have been deleted or moved, or its drive may have been disconnected.
            if (file < 0 || ::access(path.c_str(), F_OK) != 0) {
                close();
                open(0);
            }
            if (file < 0)
                return;
            writeLine(item);
            if (sizeCap > 0 && ::lseek(file, 0, SEEK_END) > sizeCap)
                rotate();
        } catch (...) {
            // A failure of the log must not affect the code that uses it.
        }
    }

    void run() {
        System::createDirectory(path.parent_path());
        open(0);
        std::unique_lock lock(mutex);
        isOpened = true;
        changed.notify_all();
        while (true) {
            changed.wait(lock, [this] { return !items.empty() || isEnding; });
            if (items.empty())
                break;
            const Log::Item item = items.front();
            lock.unlock();
            write(item);
            lock.lock();
            items.pop_front();
            ++written;
            changed.notify_all();
        }
        lock.unlock();
        close();
    }

    std::mutex mutex;
    std::condition_variable changed;
    // Protected by `mutex`. Records remain in `items` until they are written.
    std::deque<Log::Item> items;
    std::uint64_t written = 0;
    bool isOpened = false;
    bool isLate = false;
    bool isEnding = false;

    /// Becomes ready when the thread exits.
    std::future<void> end;
};

LogFile::LogFile(const std::string& path, std::int32_t sizeCap, bool includeSource, bool archive)
    : m_impl(std::make_shared<Impl>()) {
    m_impl->path = path;
    m_impl->sizeCap = sizeCap;
    m_impl->includeSource = includeSource;
    m_impl->archive = archive;
    m_impl->end = runInBackground([impl = m_impl] { impl->run(); });
    std::unique_lock lock(m_impl->mutex);
    m_impl->isLate = !m_impl->changed.wait_for(lock, writeTimeout, [this] { return m_impl->isOpened; });
}

LogFile::~LogFile() {
    {
        const std::lock_guard lock(m_impl->mutex);
        m_impl->isEnding = true;
    }
    m_impl->changed.notify_all();
    m_impl->end.wait_for(closeTimeout);
}

void LogFile::setName(const Bastra::String&) {}

void LogFile::write(const Log::Item& item) {
    std::unique_lock lock(m_impl->mutex);
    m_impl->items.push_back(item);
    m_impl->changed.notify_all();
    if (m_impl->isLate && m_impl->items.size() > 1)
        return;
    // Wait until the record is written, because it would be lost if the program crashed.
    const std::uint64_t last = m_impl->written + m_impl->items.size();
    m_impl->isLate = !m_impl->changed.wait_for(lock, writeTimeout, [&] { return m_impl->written >= last; });
}

} // namespace Common
