#include "common/ffmpeg/messages.h"

#include "common/system/log.h"

#include <cstdarg>

extern "C" {
#include <libavutil/log.h>
}

namespace Common {

namespace {

void writeMessage(void* source, int level, const char* format, va_list values) {
    const auto log = Log::instance();
    const bool isFatal = level <= AV_LOG_FATAL;
    if (level > av_log_get_level() || !log || !(isFatal || log->debugEnabled()))
        return;
    char line[1024];
    int atStart = 1;
    av_log_format_line2(source, level, format, values, line, sizeof line, &atStart);
    Log::Item item{isFatal ? Log::Error : Log::Information, __FILE__, __LINE__, {}, line};
    log->write(item);
}

} // namespace

void logMessagesOfFfmpeg() {
    // Only once, because a program that uses our library may install its own callback later.
    [[maybe_unused]] static const bool isTaken = (av_log_set_callback(writeMessage), true);
}

} // namespace Common
