/*
 * Logs messages of different severity and checks the tool tip and the icon of the action that
 * shows the status.
 */
#include "application/shell/status_tool_bar.h"
#include "tests/application/engine/running_application.h"

#include <gmock/gmock.h>

#include <QCoreApplication>

using namespace Ostrel;
using Status = Application::Status;

TEST(StatusToolBar, ShowsTheMostSevereMessageUntilCleared) {
    const RunningApplication application;
    StatusToolBar toolBar;
    QAction* log = toolBar.add("View log", "log.ico", "View log (Ctrl+L)", &toolBar, [] {});
    toolBar.setStatusAction(log);
    int changes = 0;
    QObject::connect(theApplication.get(), &Application::sigAppStatusChanged, [&] { ++changes; });

    application->logMessage(Status::Warning, "w");
    EXPECT_EQ(log->toolTip(), "View log (Ctrl+L)\nWarning: w");
    application->logMessage(Status::Error, "e");
    application->logMessage(Status::Warning, "x");
    EXPECT_EQ(log->toolTip(), "View log (Ctrl+L)\nError: e");
    // The first warning and the error count. The warning "x" is less severe than the error and
    // changes nothing.
    EXPECT_EQ(changes, 2);

    // The icon blinks.
    const auto icon = log->icon().cacheKey();
    // Another cache key means another icon, which can only be set while events are processed.
    while (log->icon().cacheKey() == icon)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);

    application->clearStatus();
    EXPECT_EQ(log->toolTip(), "View log (Ctrl+L)");
}
