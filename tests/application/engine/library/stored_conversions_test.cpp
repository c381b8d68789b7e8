/*
 * Checks how conversions reach a recording when its drive is slow and when writing fails. The fake
 * recording blocks inside its update until it is released, so that later changes pile up, and
 * notes in `stored` what arrives. The test touches the fake's plain members only after waiting for
 * `areStored()`.
 */
#include "application/engine/library/stored_conversions.h"

#include "application/engine/recording/memory_file_sink.h"
#include "tests/application/engine/running_application.h"
#include "tests/print_qt.h"

#include <boost/make_shared.hpp>
#include <gmock/gmock.h>

#include <atomic>

using namespace Ostrel;
using namespace testing;

namespace {

/// A recording whose drive doesn't respond until the test sets `isAwake`.
struct SleepingRecording : MemoryFileSink {
    SleepingRecording() : MemoryFileSink(nullptr) {}
    bool updateCameraData(const Lumetra::ExportFilter::CameraDataHandle& stream) override {
        isAwake.wait(false);
        stored += stream->name + ' ' + stream->conversion.front().name.c_str();
        return isWritable;
    }
    std::atomic<bool> isAwake = false;
    bool isWritable = true;
    QStringList stored;
};

} // namespace

TEST(StoredConversions, KeepTheLatestConversionOfEachStream) {
    const RunningApplication application;
    const auto recording = boost::make_shared<SleepingRecording>();
    StoredConversions conversions(recording);
    const auto store = [&](int stream, const char* name) {
        Lumetra::ExportFilter::CameraData data;
        data.stream = stream;
        data.name = stream == 0 ? "Front" : "Back";
        data.conversion.push_back({name});
        conversions.store(data);
    };
    // Nothing has been stored yet, so this has to return although the drive is still asleep.
    conversions.areStored().wait();
    for (const char* const name : {"a", "b", "c"})
        for (const int stream : {0, 1})
            store(stream, name);
    // Set before the notification, because a woken `wait(false)` goes back to sleep while the
    // value is still false.
    recording->isAwake = true;
    recording->isAwake.notify_all();
    conversions.areStored().wait();
    // An earlier change may already have been passed to the file.
    if (recording->stored.size() > 2)
        recording->stored.removeFirst();
    EXPECT_EQ(recording->stored, QStringList({"Front c", "Back c"}));
    EXPECT_EQ(application.messages(), QStringList());

    recording->isWritable = false;
    // Waiting in each round keeps "e" from replacing "d" before it is tried: two updates fail, yet
    // one message is expected.
    for (const char* const name : {"d", "e"}) {
        store(0, name);
        conversions.areStored().wait();
    }
    EXPECT_EQ(application.messages(),
              QStringList("The conversion of camera Front cannot be stored in its recording. It is lost when "
                          "the recording is closed."));
}
