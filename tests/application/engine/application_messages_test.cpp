/*
 * Checks how Application turns messages and log items into signals and into its current status.
 * The fixture writes the emissions of three signals into one list, as texts such as "logged 1 w".
 * Tests can therefore compare the order across different signals, and an unwanted emission fails
 * them as well.
 */
#include "application/engine/application.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <boost/make_shared.hpp>

#include <string>
#include <vector>

using namespace Ostrel;
using testing::ElementsAre;
using Status = Application::Status;

namespace {

/// Collects the application's signals, each as one string.
class ApplicationMessages : public testing::Test {
protected:
    ApplicationMessages() {
        const auto noteAs = [this](const char* signal) {
            return [this, signal](Status status, const QString& text) {
                received.push_back(signal + std::to_string(int(status)) + ' ' + text.toStdString());
            };
        };
        QObject::connect(&application, &Application::sigMessageLogged, noteAs("logged "));
        QObject::connect(&application, &Application::sigAppStatusChanged, noteAs("status "));
        QObject::connect(&application, &Application::sigLogAutoRefresh,
                         [this](int status, const QString&, const QString& text, const QString& filter) {
                             received.push_back("log " + std::to_string(status) + ' ' + text.toStdString() +
                                                filter.toStdString());
                         });
    }

    Application application;
    std::vector<std::string> received;
};

// Each message is logged, but the status signal follows only if the message is more severe than
// the current status. After the error (2), the warning "w2" (1) leaves status and text as they
// are.
TEST_F(ApplicationMessages, ChangeTheStatusOnlyIfMoreSevere) {
    application.logMessage(Status::Warning, "w");
    application.logMessage(Status::Error, "e");
    application.logMessage(Status::Warning, "w2");
    EXPECT_THAT(received, ElementsAre("logged 1 w", "status 1 w", "logged 2 e", "status 2 e", "logged 1 w2"));
    QString text;
    EXPECT_EQ(application.status(&text), Status::Error);
    EXPECT_EQ(text, "e");

    received.clear();
    // Clearing emits status 0 with an empty text on both signals. The next warning then counts as
    // more severe again.
    application.clearStatus();
    application.logMessage(Status::Warning, "w3");
    EXPECT_THAT(received, ElementsAre("status 0 ", "logged 0 ", "logged 1 w3", "status 1 w3"));
}

TEST_F(ApplicationMessages, TranslateTheSeveritiesOfExportFilters) {
    const auto log = boost::make_shared<Common::Log>("");
    // Passes log items back to the application, so one report gives a "log" entry before its
    // "logged" entry.
    log->setListener([this](const Common::Log::Item& item) { application.onLogItem(item); });
    Common::Log::setInstance(log);
    // Filters count the other way round: their 2 becomes status 0, 1 stays 1 and 0 becomes 2. The
    // values 5 and -1 leave no trace in the list.
    for (const int severity : {2, 1, 0, 5, -1})
        application.reportMessage(severity, "text", "title");
    // The listener refers to the fixture, so the log must not stay installed beyond the test.
    Common::Log::setInstance({});
    EXPECT_THAT(received, ElementsAre("log 0 text", "logged 0 text", "log 1 text", "logged 1 text",
                                      "status 1 text", "log 2 text", "logged 2 text", "status 2 text"));
}

TEST_F(ApplicationMessages, TreatUnknownLogLevelsAsInformation) {
    application.onLogItem({7, "file", 1, Common::Timestamp::now(), "odd"});
    EXPECT_THAT(received, ElementsAre("log 0 odd"));
}

} // namespace
