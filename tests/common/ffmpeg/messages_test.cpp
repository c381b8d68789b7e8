/*
 * Verifies that a log callback set by the program after the first logMessagesOfFfmpeg() stays in
 * place when that function is called again.
 */
#include "common/ffmpeg/messages.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavutil/log.h>
}

TEST(FfmpegLogging, DoesNotReplaceTheCallbackOfTheProgram) {
    static int received = 0;
    Common::logMessagesOfFfmpeg();
    av_log_set_callback([](void*, int, const char*, va_list) { ++received; });
    Common::logMessagesOfFfmpeg(); // as each encoder does
    av_log(nullptr, AV_LOG_INFO, "message");
    // The callback applies to the whole process, so later tests need the default back.
    av_log_set_callback(av_log_default_callback);
    EXPECT_EQ(received, 1);
}
