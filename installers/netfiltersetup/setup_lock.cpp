#include "installers/netfiltersetup/setup_lock.h"

#include <QFile>

#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <string>
#include <thread>

#include <fcntl.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

struct flock wholeFile() {
    struct flock lock {};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    return lock;
}

std::string nameOfHolder(int file) {
    struct flock lock = wholeFile();
    if (fcntl(file, F_GETLK, &lock) != 0 || lock.l_type == F_UNLCK)
        return "Another program";
    QFile name(QString("/proc/%1/comm").arg(lock.l_pid));
    return name.open(QFile::ReadOnly) ? name.readAll().trimmed().toStdString()
                                      : "Process " + std::to_string(lock.l_pid);
}

} // namespace

SetupLock::SetupLock(const Computer& computer, std::chrono::milliseconds timeout) {
    // Only root can write to /run. In /run/lock, any user could hold the lock forever.
    const QByteArray path = QFile::encodeName(computer.path("/run/ostrel-netfiltersetup.lock"));
    m_file = open(path, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (m_file < 0)
        throw std::runtime_error(path.toStdString() + " can't be opened: " + std::strerror(errno));
    const auto end = std::chrono::steady_clock::now() + timeout;
    for (struct flock lock = wholeFile(); fcntl(m_file, F_SETLK, &lock) != 0;
         std::this_thread::sleep_for(50ms))
        if (std::chrono::steady_clock::now() >= end) {
            const std::string holder = nameOfHolder(m_file);
            close(m_file);
            throw std::runtime_error(holder + " currently holds the lock, try later.");
        }
}

SetupLock::~SetupLock() {
    close(m_file);
}
