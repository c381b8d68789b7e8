/*
 * Checks how live view and recording work together. Cameras 3, 5 and 7 exist, 3 and 5 are
 * selected, 5 and 7 are shown. Showing starts live images, recording takes the selected cameras,
 * and the list of announcements proves which operations began and ended, and in which order.
 */
#include "tests/application/engine/operations/operations_test.h"

using namespace Ostrel;
using namespace testing;

using RecordingControl = OperationsTest;

TEST_F(RecordingControl, RecordsTheSelectedCameras) {
    for (const CameraKey key : {3, 5, 7})
        addCamera(key, key != 7);
    displays->show({5, 7});
    EXPECT_TRUE(operations->isAcquiring(7));
    EXPECT_FALSE(operations->isAcquiring(3));

    announced.clear();
    operations->startRecording();
    EXPECT_TRUE(operations->isRecording(3) && operations->isRecording(5) && !operations->isRecording(7));
    EXPECT_TRUE(waitFor([&] { return recorded(0).size() > 20 && recorded(1).size() > 20; }));
    EXPECT_TRUE(waitFor([&] { return displays->displays[5].recordedFrames > 20; }));
    operations->stop(false);
    EXPECT_TRUE(waitFor([&] { return !operations->isRecording(0); }));

    // Camera 5 is already live because a window shows it, so only camera 3 has to be started for
    // the recording and is stopped again after it.
    EXPECT_THAT(announced,
                ElementsAre(Announcement{Operation::Live, 3, true}, Announcement{Operation::Record, 3, true},
                            Announcement{Operation::Record, 5, true},
                            Announcement{Operation::StoppingRecord, 0, false},
                            Announcement{Operation::Record, 3, false},
                            Announcement{Operation::Record, 5, false},
                            Announcement{Operation::Live, 3, false}));
    EXPECT_EQ(recordings->paths.size(), 1);
    EXPECT_EQ(displays->displays[5].recordedFrames, recorded(1).size());
    for (const int instance : {0, 1}) {
        const std::vector<std::uint32_t> words = recorded(instance);
        // Consecutive words show that no frame was lost or written twice.
        for (std::size_t i = 1; i < words.size(); ++i)
            EXPECT_EQ(words[i], words[i - 1] + 1);
    }
}
