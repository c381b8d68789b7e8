#include "supplementary/devicedrivers/dshowcam/serial_text.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <string>

#include <asm/termbits.h>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace DirectShow {

namespace {

/// Returns the path of a serial port. "COM5" is the fifth port of the computer.
std::string portPath(const std::string& name) {
    if (name.find('/') != std::string::npos)
        return name;
    const char* const end = name.data() + name.size();
    int number = 0;
    if (name.size() > 3 && strncasecmp(name.c_str(), "COM", 3) == 0 &&
        std::from_chars(name.data() + 3, end, number).ptr == end && number > 0)
        return "/dev/ttyS" + std::to_string(number - 1);
    return "/dev/" + name;
}

void setUp(int port, int baudRate) {
    termios2 settings{};
    // 8 data bits, no parity, one stop bit, and no flow control.
    settings.c_cflag = BOTHER | CS8 | CREAD | CLOCAL | HUPCL;
    settings.c_ispeed = settings.c_ospeed = baudRate;
    ioctl(port, TCSETS2, &settings);
    int lines = TIOCM_DTR | TIOCM_RTS;
    ioctl(port, TIOCMBIS, &lines);
}

} // namespace

bool sendText(const DirectShowConfig& config) {
    const std::string name(config.port, strnlen(config.port, sizeof config.port));
    const int port = open(portPath(name).c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    if (port < 0)
        return false;
    bool isSent = false;
    // Don't write to anything else, because it could be one of the user's files.
    if (isatty(port)) {
        const auto last = static_cast<std::int32_t>(baudRates.size()) - 1;
        setUp(port, baudRates[std::clamp(config.baudRate, 0, last)]);
        const std::string line(config.text, strnlen(config.text, sizeof config.text));
        isSent = write(port, (line + "\r\n").c_str(), line.size() + 2) > 0;
    }
    // Closing the port waits until everything has been sent.
    close(port);
    return isSent;
}

} // namespace DirectShow
