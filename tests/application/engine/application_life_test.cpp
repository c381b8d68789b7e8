/*
 * Checks that the log outlives the Application that started it. One message is reported during the
 * object's life and one after its end: both must be lines of the file, but only the first may
 * arrive as a signal.
 */
#include "application/engine/application.h"
#include "common/system/raise.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QFile>

using namespace Ostrel;

TEST(ApplicationLog, KeepsWritingAfterTheApplicationIsDestroyed) {
    // Lines from an earlier run would upset the count at the end.
    QFile::remove(Application::logFilePath());
    QStringList messages;
    {
        Application application;
        application.startLog();
        QObject::connect(&application, &Application::sigLogAutoRefresh,
                         [&](int, const QString&, const QString& text) { messages += text; });
        Common::report(Common::Log::Warning, "while it lives");
    }
    Common::report(Common::Log::Warning, "after its end");
    Common::Log::setInstance({});
    EXPECT_EQ(messages, QStringList("while it lives"));
    QFile file(Application::logFilePath());
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll().count('\n'), 2);
}
