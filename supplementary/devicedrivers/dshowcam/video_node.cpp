/*
 * Keeps a capture device's file open for the lifetime of an object and reports failures as error
 * numbers. A failed opening doesn't throw: its number is stored and comes back from `request`.
 * `captureProblem` turns such numbers into text for the user.
 */
#include "supplementary/devicedrivers/dshowcam/video_node.h"

#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace DirectShow {

// The descriptor is declared first and therefore initialized first, so `errno` still belongs to
// `open` when it is read.
VideoNode::VideoNode(const std::string& path)
    : m_descriptor(open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)),
      m_openingError(m_descriptor < 0 ? errno : 0) {}

VideoNode::~VideoNode() {
    if (m_descriptor >= 0)
        close(m_descriptor);
}

int VideoNode::request(unsigned long code, void* argument) const {
    if (m_openingError)
        return m_openingError;
    // A signal can interrupt the call before it has done its work, so it is repeated after EINTR.
    while (ioctl(m_descriptor, code, argument) != 0) {
        if (errno != EINTR)
            return errno;
    }
    return 0;
}

std::string captureProblem(int error) {
    switch (error) {
    case EACCES:
    case EPERM:
        return "You have no right to use this device. Type \"sudo adduser <name> video\" with your user name "
               "in a terminal, then log in again.";
    case EBUSY:
        return "Another program is using the device.";
    case ENODEV:
    case ENXIO:
    case ENOENT:
        return "The device isn't connected.";
    case ENOSPC:
        return "The USB bus has no room for this device's pictures. Choose a smaller format, or another "
               "socket of the computer.";
    case ENOLINK:
        return "There is no signal.";
    case ENOLCK:
        return "The signal isn't stable.";
    case ERANGE:
        return "The device doesn't know this kind of signal.";
    default:
        return std::strerror(error);
    }
}

} // namespace DirectShow
