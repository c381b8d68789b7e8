/*
 * Runs blocking work through `runWithProgress`, `runWithTimeout` and `destroyInBackground` and
 * checks results, errors, the progress dialog and the lifetime of captured objects. Drive stands
 * for a device that responds on command: the work waits for its future until the test calls
 * `respond`. The fixture installs a TestPerson, whose `progress` stays empty as long as no dialog
 * is shown.
 */
#include "application/engine/blocking_work.h"
#include "common/system/raise.h"
#include "tests/application/engine/test_person.h"
#include "tests/raised_text.h"
#include "tests/wait_for.h"

#include <gtest/gtest.h>

#include <QTimer>

using namespace Ostrel;
using namespace std::chrono_literals;

namespace {

/// A drive that doesn't respond until the test calls `respond`.
struct Drive {
    void respond() { promise.set_value(); }
    std::promise<void> promise;
    // Initialized from `promise`, so the order of these two members matters. Each piece of work
    // takes its own copy.
    std::shared_future<void> response{promise.get_future()};
};

class BlockingWorkTest : public testing::Test {
protected:
    BlockingWorkTest() { Questions::install(std::unique_ptr<Questions>(person)); }
    ~BlockingWorkTest() override { Questions::install(nullptr); }

    // Already set when the constructor's body hands it to Questions, which then owns it.
    TestPerson* const person = new TestPerson;
    Drive drive;
};

} // namespace

TEST_F(BlockingWorkTest, ReturnsQuickResultsAndErrorsWithoutADialog) {
    EXPECT_EQ(runWithProgress("Asking", [] { return 5; }), 5);
    // An error raised by the work must reach the caller with its text unchanged.
    EXPECT_EQ(
        raisedText([] { (void)runWithProgress("Asking", [] { Common::raiseUnlogged("It is full."); }); }),
        "It is full.");
    EXPECT_EQ(person->progress, "");
}

TEST_F(BlockingWorkTest, ShowsProgressAndProcessesEventsIfADriveIsSlow) {
    QTimer::singleShot(800, [this] { drive.respond(); });
    // Work without a result gives true when it has finished. The drive responds only through the
    // timer, so this also needs the event loop to run.
    EXPECT_TRUE(runWithProgress("Opening \"a.vl\"", [there = drive.response] { there.wait(); }));
    EXPECT_EQ(person->progress, "Opening \"a.vl\" ...");
}

TEST_F(BlockingWorkTest, KeepsResourcesOfAbortedWorkUntilItFinishes) {
    auto used = std::make_shared<int>(1);
    // Observes the object without keeping it alive.
    const std::weak_ptr<int> watched = used;
    person->aborts = true;
    EXPECT_FALSE(runWithProgress("Opening", [there = drive.response, used = std::move(used)] {
        there.wait();
        return true;
    }));
    EXPECT_FALSE(watched.expired());
    drive.respond();
    // The work ends on its own time after the response, so its release has to be waited for.
    EXPECT_TRUE(waitFor([&] { return watched.expired(); }));
}

TEST_F(BlockingWorkTest, StopsWaitingAfterATimeoutWithoutADialog) {
    // The person would abort if a dialog came up. The empty progress text shows that the timeout
    // ended the wait.
    person->aborts = true;
    EXPECT_FALSE(runWithTimeout([there = drive.response] { there.wait(); }, 700ms));
    EXPECT_EQ(person->progress, "");
    drive.respond();
}

TEST_F(BlockingWorkTest, DestroysObjectsOnABackgroundThread) {
    std::promise<std::thread::id> ended;
    const auto deleter = [&, there = drive.response](int* object) {
        // Blocks whichever thread destroys the object. On the test's own thread, `respond` would
        // never be called.
        there.wait();
        delete object;
        ended.set_value(std::this_thread::get_id());
    };
    destroyInBackground(std::shared_ptr<int>(new int, deleter));
    drive.respond();
    EXPECT_NE(ended.get_future().get(), std::this_thread::get_id());
}
