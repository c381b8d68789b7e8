#include "common/common_qt/log_viewer.h"
#include "common/system/log_file.h"
#include "tests/log_lines.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QFile>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QScrollBar>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolButton>
#include <QTreeWidget>

using CommonQt::LogViewer;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class LogViewerTest : public testing::Test {
protected:
    /// In `text`, "|" stands for the separator.
    QString file(const QString& name, QByteArray text) {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text.replace('|', '\x02'));
        return file.fileName();
    }

    static QTreeWidget& table(LogViewer& viewer) { return *viewer.findChild<QTreeWidget*>(); }
    static QStringList rows(LogViewer& viewer) {
        QStringList rows;
        for (int row = 0; row < table(viewer).topLevelItemCount(); ++row) {
            QStringList texts;
            for (int column = 0; column < table(viewer).columnCount(); ++column)
                texts << table(viewer).topLevelItem(row)->text(column);
            rows << texts.join('|');
        }
        return rows;
    }
    static QAction& action(LogViewer& viewer, const QString& text) {
        for (QAction* action : viewer.findChildren<QAction*>())
            if (action->text() == text)
                return *action;
        throw std::runtime_error("no action " + text.toStdString());
    }

    /// Returns the text of the message box that `call` shows, and clicks the button `answer`.
    template <typename Call>
    static QString message(QMessageBox::StandardButton answer, Call call) {
        QString text;
        QTimer::singleShot(0, [&] {
            if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
                text = box->text();
                box->button(answer)->click();
            }
        });
        call();
        QApplication::processEvents();
        return text;
    }

    QTemporaryDir folder;
};

TEST_F(LogViewerTest, ShowsTheNewestRecordFirst) {
    LogViewer viewer({file("log", "2026-01-01 10:00:00.000001 |INF |Started\n"
                                  "and went on\n\n"
                                  "2026-01-01 10:00:02.000000 |ERR |K\xC3\xA4lte (\"camera.cpp\":7)\r\n"
                                  "2026-01-01 10:00:01.000000 |WARNING|Slow\n"
                                  "one|two\n"
                                  "1|2|3|4\n")},
                     {"Ostrel"}, false);
    int refreshed = 0;
    QObject::connect(&viewer, &LogViewer::sigRefreshed, [&] { ++refreshed; });
    EXPECT_THAT(rows(viewer), IsEmpty());
    viewer.refresh();
    viewer.refresh();
    EXPECT_EQ(refreshed, 2);
    EXPECT_THAT(rows(viewer), ElementsAre(QString::fromUtf8("2026-01-01 10:00:02.000000|ERR|K\xC3\xA4lte "
                                                            "(\"camera.cpp\":7)"),
                                          "2026-01-01 10:00:01.000000|WARNING|Slow",
                                          "2026-01-01 10:00:00.000001|INF|Started"));
    EXPECT_TRUE(table(viewer).topLevelItem(1)->font(1).bold()) << "as older programs wrote it";
}

TEST_F(LogViewerTest, HighlightsErrorsAndWarnings) {
    const QString path = folder.filePath("log");
    const std::int32_t levels[] = {Common::Log::Error, Common::Log::Warning, Common::Log::Information};
    Common::LogFile log(path.toStdString(), 0, true, false);
    for (int i = 0; i < 3; ++i)
        log.write({levels[i], "camera.cpp", 7,
                   Common::Timestamp::now() - i * Common::Timestamp::ticksPerSecond, "text"});
    LogViewer viewer({path}, {"Ostrel"}, false);
    viewer.refresh();
    ASSERT_EQ(table(viewer).topLevelItemCount(), 3);
    const QColor colors[] = {Qt::red, QColor(255, 165, 0), QColor()};
    for (int i = 0; i < 3; ++i) {
        const QTreeWidgetItem& item = *table(viewer).topLevelItem(i);
        EXPECT_EQ(item.foreground(1).color(), colors[i].isValid() ? colors[i] : QBrush().color()) << i;
        EXPECT_EQ(item.font(1).bold(), colors[i].isValid()) << i;
    }
}

TEST_F(LogViewerTest, KeepsColumnsInViewAndClearsRowsWhileHidden) {
    LogViewer viewer({file("log", "2 |INF |" + QByteArray(5000, 'x') + "\n1 |INF |short\n")}, {}, false);
    viewer.refresh();
    viewer.resize(400, 300);
    viewer.show();
    QTreeWidget& records = table(viewer);
    const QModelIndex description = records.model()->index(0, 2);
    QTest::mouseClick(records.viewport(), Qt::LeftButton, {},
                      records.visualRect(description).topLeft() + QPoint(9, 5));
    EXPECT_EQ(records.currentIndex(), description);
    EXPECT_EQ(records.horizontalScrollBar()->value(), 0);

    viewer.hide();
    EXPECT_EQ(records.topLevelItemCount(), 0);
    viewer.show();
    EXPECT_EQ(records.topLevelItemCount(), 2);
}

TEST_F(LogViewerTest, ReportsAMissingLogFile) {
    LogLines log;
    LogViewer viewer({folder.filePath("missing")}, {}, false);
    viewer.refresh();
    EXPECT_THAT(log.take(), ElementsAre("WRN Cannot open log file. No such file or directory"));
    EXPECT_FALSE(action(viewer, "Find").isEnabled());
    EXPECT_FALSE(action(viewer, "Clear").isEnabled());
    // The viewer also shows the problem, until the file exists.
    const auto* problem = viewer.findChild<QLabel*>();
    EXPECT_FALSE(problem->isHidden());
    EXPECT_EQ(problem->text(),
              "Cannot open log file \"" + folder.filePath("missing") + "\". No such file or directory.");
    file("missing", "");
    viewer.refresh();
    EXPECT_TRUE(problem->isHidden());
}

TEST_F(LogViewerTest, ShowsAndErasesOnlyTheSelectedLog) {
    const QString first = file("a", "1 |INF |of A\n"), second = file("b", "2 |INF |of B\n");
    LogViewer viewer({first, second}, {"A", "B"}, false);
    viewer.refresh();
    EXPECT_THAT(rows(viewer), ElementsAre("2|B|INF|of B", "1|A|INF|of A"));

    auto& filter = *viewer.findChild<QComboBox*>();
    filter.setCurrentIndex(2);
    emit filter.activated(2);
    EXPECT_THAT(rows(viewer), ElementsAre("2|B|INF|of B"));

    const auto erase = [&] { action(viewer, "Clear").trigger(); };
    EXPECT_EQ(message(QMessageBox::No, erase), "Are you sure you want to erase the log?");
    EXPECT_NE(QFile(second).size(), 0);
    message(QMessageBox::Yes, erase);
    EXPECT_EQ(QFile(second).size(), 0);
    EXPECT_NE(QFile(first).size(), 0);
    EXPECT_THAT(rows(viewer), IsEmpty());
}

TEST_F(LogViewerTest, SearchesFromTheSelectedRow) {
    LogViewer viewer({file("log", "4 |INF |needle\n3 |INF |hay\n2 |INF |A Needle\n1 |INF |hay\n")}, {},
                     false);
    viewer.refresh();
    viewer.show();
    action(viewer, "Find").trigger();
    const auto dialog = [&] { return viewer.findChild<QDialog*>(); };
    const auto search = [&](const QString& text) {
        dialog()->findChild<QLineEdit*>()->setText(text);
        emit dialog()->findChild<QLineEdit*>()->textEdited(text);
        dialog()->findChild<QToolButton*>()->click();
        return table(viewer).indexOfTopLevelItem(table(viewer).currentItem());
    };
    EXPECT_FALSE(dialog()->findChild<QToolButton*>()->isEnabled());
    EXPECT_EQ(search("NEEDLE"), 0);
    EXPECT_EQ(search("needle"), 2);
    EXPECT_EQ(search("needle"), 2) << "the last one";
    dialog()->findChild<QCheckBox*>()->setChecked(false);
    EXPECT_EQ(search("needle"), 0);
    EXPECT_EQ(message(QMessageBox::Ok, [&] { search("pin"); }), "\"pin\" not found!");

    viewer.hide();
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(dialog());
    viewer.show();
    action(viewer, "Find").trigger();
    EXPECT_EQ(dialog()->findChild<QLineEdit*>()->text(), "pin");
}

TEST_F(LogViewerTest, ShowsRecordDetailsOnDoubleClick) {
    const QString a = file("a", "1 |WRN |Slow\n"), b = file("b", "");
    const auto details = [&](const QStringList& names) {
        LogViewer viewer({a, b}, names, false);
        viewer.refresh();
        return message(QMessageBox::Ok,
                       [&] { emit table(viewer).itemDoubleClicked(table(viewer).topLevelItem(0), 0); });
    };
    EXPECT_EQ(details({"A"}), "1\n\nSlow");
    EXPECT_EQ(details({"A", "B"}), "1\n\nSource: A\n\nSlow");
}

} // namespace
