/*
 * Checks how the manager registers recordings by key and what it returns for keys it does not
 * know, using entries without files or readers.
 */
#include "application/engine/review/recordings_manager.h"
#include "tests/application/engine/running_application.h"

#include <gmock/gmock.h>

using namespace Ostrel;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

boost::shared_ptr<RecordingInfo> recording(const QString& name, int directory) {
    auto info = boost::make_shared<RecordingInfo>();
    info->name = name;
    info->directoryIndex = directory;
    return info;
}

} // namespace

TEST(RecordingsManager, FirstRecordingOfANameKeepsIt) {
    const RunningApplication application;
    RecordingsManager recordings;
    QStringList added;
    QObject::connect(&recordings, &RecordingsManager::sigRecordingAdded,
                     [&](const RecordingKey& key) { added += key; });
    // Added before setInitialized(), so it is accepted but not announced.
    EXPECT_TRUE(recordings.addRecording("early", recording("Early", 0)));
    theApplication->setInitialized();
    EXPECT_TRUE(recordings.addRecording("run", recording("Run 1", 1)));
    // The key is taken, so the call returns false and changes nothing: the name stays "Run 1" and
    // directory 2 stays empty.
    EXPECT_FALSE(recordings.addRecording("run", recording("Another", 2)));

    // Nobody is told of what the start-up finds.
    EXPECT_THAT(added, ElementsAre("run"));
    EXPECT_EQ(recordings.recordingName("run"), "Run 1");
    // Unknown keys give a placeholder text for the name but a null pointer for the info.
    EXPECT_EQ(recordings.recordingName("gone"), "[Recording Key: gone]");
    EXPECT_EQ(recordings.recordingInfo("gone"), nullptr);
    EXPECT_EQ(recordings.activeRecordingInfo(), nullptr);
    EXPECT_THAT(recordings.recordingsInDirectory(1), ElementsAre("run"));
    EXPECT_THAT(recordings.recordingsInDirectory(2), IsEmpty());
}
