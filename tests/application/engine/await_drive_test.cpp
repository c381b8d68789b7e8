/*
 * Checks that a slow drive can't block the caller for good. Work is handed to `awaitDrive`, which
 * tells the user if it takes long, or to `awaitDriveUnseen`, which gives up silently after a given
 * time; `leaveToItself` destroys an object on another thread. The work waits for a Drive, so each
 * test decides when it ends. TestPerson records the progress text and can abort the wait.
 */
#include "application/engine/await_drive.h"
#include "common/system/raise.h"
#include "tests/application/engine/test_person.h"
#include "tests/raised_text.h"
#include "tests/wait_for.h"

#include <gtest/gtest.h>

#include <QTimer>

using namespace Ostrel;
using namespace std::chrono_literals;

namespace {

/// A drive that answers when the test wants it to, or as late as a dead one.
struct Drive {
    void answer() { answered.set_value(); }
    std::promise<void> answered;
    // Must be declared after `answered`, from which it is made. Being shared, it can be copied
    // into the work, which then doesn't need the Drive itself.
    std::shared_future<void> isThere{answered.get_future()};
};

class AwaitDriveTest : public testing::Test {
protected:
    AwaitDriveTest() { Questions::install(std::unique_ptr<Questions>(person)); }
    ~AwaitDriveTest() override { Questions::install(nullptr); }

    TestPerson* const person = new TestPerson;
    Drive drive;
};

} // namespace

TEST_F(AwaitDriveTest, QuickAnswersAndErrorsComeWithoutAWindow) {
    EXPECT_EQ(awaitDrive("Asking", [] { return 5; }), 5);
    EXPECT_EQ(raisedText([] { (void)awaitDrive("Asking", [] { Common::raiseUnlogged("It is full."); }); }),
              "It is full.");
    EXPECT_EQ(person->progress, "");
}

TEST_F(AwaitDriveTest, SlowDriveIsToldWhileEventsGoOn) {
    // The timer can fire only if events are processed during the wait. Otherwise the drive would
    // never answer.
    QTimer::singleShot(800, [this] { drive.answer(); });
    EXPECT_TRUE(awaitDrive("Opening \"a.vl\"", [there = drive.isThere] { there.wait(); }));
    EXPECT_EQ(person->progress, "Opening \"a.vl\" ...");
}

TEST_F(AwaitDriveTest, WhatIsGivenUpKeepsWhatItUsesAndReleasesItWithItsEnd) {
    auto used = std::make_shared<int>(1);
    const std::weak_ptr<int> watched = used;
    person->aborts = true;
    // The pointer is moved into the work, so from here on only the work keeps the object alive.
    EXPECT_FALSE(awaitDrive("Opening", [there = drive.isThere, used = std::move(used)] {
        there.wait();
        return true;
    }));
    // The caller has given up, but the work still waits for the drive and must keep its object.
    EXPECT_FALSE(watched.expired());
    drive.answer();
    EXPECT_TRUE(waitFor([&] { return watched.expired(); }));
}

TEST_F(AwaitDriveTest, NobodyIsToldOfWhatNobodyHasClickedFor) {
    person->aborts = true;
    EXPECT_FALSE(awaitDriveUnseen([there = drive.isThere] { there.wait(); }, 700ms));
    EXPECT_EQ(person->progress, "");
    // Lets the work that was given up come to its end.
    drive.answer();
}

TEST_F(AwaitDriveTest, WhatIsLeftToItselfEndsOnAnotherThread) {
    std::promise<std::thread::id> ended;
    const auto tell = [&, there = drive.isThere](int* object) {
        there.wait();
        delete object;
        ended.set_value(std::this_thread::get_id());
    };
    leaveToItself(std::shared_ptr<int>(new int, tell));
    drive.answer();
    // `tell` refers to `ended`, so the test must wait for the result before it returns. If
    // `leaveToItself` ran the deleter on this thread, `answer` would never be reached.
    EXPECT_NE(ended.get_future().get(), std::this_thread::get_id());
}
