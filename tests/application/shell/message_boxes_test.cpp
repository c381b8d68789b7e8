/*
 * Opens real message boxes and answers them without a user. A box blocks its caller until it
 * closes, so each test first queues a timer with zero delay, which fires in the box's own event
 * loop and clicks, types, hides or closes. The call then returns to the test.
 */
#include "application/shell/message_boxes.h"
#include "tests/print_qt.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QMessageBox>
#include <QTest>
#include <QTimer>

using namespace Ostrel;

TEST(MessageBoxes, ExplainAndReturnEachOverwriteAnswer) {
    using Answer = Questions::Overwrite;
    const std::pair<QString, Answer> answers[] = {
        {"Overwrite the existing file", Answer::Yes},
        {"Always overwrite existing files and do not ask again", Answer::YesToAll},
        {"Do not overwrite the existing file", Answer::No},
        {"Never overwrite existing files and do not ask again", Answer::NoToAll},
        {"Cancel the export operation", Answer::Cancel},
    };
    for (const auto& [toolTip, meaning] : answers) {
        // A structured binding can't be captured directly before C++20, so toolTip is captured
        // under its own name through an initializer.
        QTimer::singleShot(0, [&, &toolTip = toolTip] {
            const QWidget* box = QApplication::activeModalWidget();
            EXPECT_EQ(box->objectName(), "EXPORT_OVERWRITE_MESSAGE_BOX");
            for (auto* button : box->findChildren<QAbstractButton*>())
                if (button->toolTip() == toolTip)
                    return button->click();
            // Reached only if no button has the tool tip, since a match returns. Closing the box
            // lets overwrite return, so the test fails instead of hanging.
            ADD_FAILURE() << toolTip;
            QApplication::activeModalWidget()->close();
        });
        EXPECT_EQ(MessageBoxes(nullptr).overwrite("/a.tif"), meaning);
    }
}

TEST(MessageBoxes, CancelOverwritingWhenTheProgramExits) {
    // When the program exits, all event loops end without a reply by the user.
    QTimer::singleShot(0, [] { QApplication::activeModalWidget()->hide(); });
    EXPECT_EQ(MessageBoxes(nullptr).overwrite("/a.tif"), Questions::Overwrite::Cancel);
}

TEST(MessageBoxes, AcceptTheDefaultWithReturnAndCancelWithEscape) {
    MessageBoxes boxes(nullptr);
    const auto press = [](Qt::Key key) {
        const auto type = [key] { QTest::keyClick(QApplication::activeModalWidget()->focusWidget(), key); };
        QTimer::singleShot(0, type);
    };
    // Return presses the default button, so the result has to follow `usual` in both passes.
    for (const bool usual : {false, true}) {
        press(Qt::Key_Return);
        EXPECT_EQ(boxes.ask("Ostrel", "Delete?", usual), usual);
    }
    press(Qt::Key_Return);
    EXPECT_EQ(boxes.enterText("Ostrel", "Name", "Wall"), "Wall");
    press(Qt::Key_Escape);
    EXPECT_EQ(boxes.enterText("Ostrel", "Name", "Wall"), std::nullopt);
}

TEST(MessageBoxes, StayOpenWhenAProgressDialogCloses) {
    MessageBoxes boxes(nullptr);
    std::unique_ptr<Questions::Progress> progress = boxes.showProgress("Ostrel", "Abort");
    QTimer::singleShot(0, [&] {
        // Looked up while the progress dialog still exists, so the check also shows that the
        // message box, not that dialog, is the active modal widget.
        QWidget* const box = QApplication::activeModalWidget();
        ASSERT_TRUE(qobject_cast<QMessageBox*>(box));
        progress.reset();
        box->close();
    });
    boxes.warn("Ostrel", "A camera sends no frames.");
}
