/*
 * Runs the whole program and checks when the overview wizard opens, what follows it and when it
 * goes away. The first test pages through the wizard to its end while dialogShownBy polls for a
 * modal dialog that comes after it, and compares that dialog's title with the one the case
 * expects. The second shows a message box over the overview, then runs the event loop to see that
 * closing the windows ends it.
 */
#include "application/shell/first_steps.h"
#include "application/shell/open_dialogs.h"
#include "application/shell/overview_wizard.h"
#include "tests/application/shell/running_program.h"
#include "tests/wait_for.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QMessageBox>
#include <QTimer>

using namespace Ostrel;

namespace {

OverviewWizard* overview(const RunningProgram& program) {
    return program.control().findChild<OverviewWizard*>();
}

/// Returns the title of the dialog that `call` shows, and cancels the dialog. Empty if there is none.
template <typename Call>
QString dialogShownBy(Call call) {
    QString title;
    // A modal dialog would keep `call` from returning, so this timer, ticking every 10 ms, finds
    // and rejects it from within the dialog's own event loop.
    QTimer look;
    QObject::connect(&look, &QTimer::timeout, [&title] {
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget())) {
            title = dialog->windowTitle();
            dialog->reject();
        }
    });
    look.start(10);
    call();
    // The dialog may not appear until the overview has closed.
    waitFor([] { return !isOverviewWizardOpen(); });
    QCoreApplication::processEvents();
    return title;
}

} // namespace

TEST(FirstSteps, OfferNewUsersTheCameraWizardAfterTheOverview) {
    struct Case {
        const char* name;
        bool atStartup;
        void (*prepare)(const RunningProgram& program);
        const char* follows;
    };
    const Case cases[] = {
        {"new user", true, [](const RunningProgram&) {}, "New Camera Wizard"},
        {"later on", false, [](const RunningProgram&) {}, ""},
        {"there is a camera", true, [](const RunningProgram& program) { program.addCamera("Camera"); }, ""},
        {"the wizard was there", true, [](const RunningProgram&) { setNewCameraWizardShown(); }, ""},
    };
    for (const Case& expected : cases) {
        RunningProgram program;
        showOverviewWizard(expected.atStartup);
        EXPECT_FALSE(theApplication->settings().FirstApplicationRun);
        OverviewWizard* wizard = overview(program);
        ASSERT_TRUE(wizard) << expected.name;
        // This runs while the overview is already open, so a camera added only now must still
        // count when the overview finishes and the next step is chosen.
        expected.prepare(program);
        const QString next = dialogShownBy([&] {
            while (wizard->nextId() >= 0)
                wizard->next();
            EXPECT_FALSE(wizard->button(QWizard::CancelButton)->isVisible());
            wizard->button(QWizard::FinishButton)->click();
        });
        EXPECT_EQ(next, expected.follows) << expected.name;

        showOverviewWizard(true);
        EXPECT_FALSE(isOverviewWizardOpen()) << "The user has seen it: " << expected.name;
    }
}

TEST(FirstSteps, HideTheOverviewForDialogsAndCloseItOnExit) {
    const OpenDialogs openDialogs;
    {
        RunningProgram program;
        showOverviewWizard(false);
        ASSERT_TRUE(overview(program));
        QMessageBox box;
        box.show();
        EXPECT_FALSE(overview(program)->isVisible());
        box.close();
        EXPECT_TRUE(overview(program)->isVisible());

        QTimer::singleShot(0, &box, [&program] { program.windows().closeAllWindows(); });
        // Exit code 1 after 20 s turns a hang into a failed comparison with 0. The box is the
        // context of both timers, so its destruction drops this one if it is still pending.
        QTimer::singleShot(20'000, &box, [] { QCoreApplication::exit(1); });
        EXPECT_EQ(QCoreApplication::exec(), 0) << "The overview keeps the program alive.";
    }
    EXPECT_FALSE(isOverviewWizardOpen());
}
