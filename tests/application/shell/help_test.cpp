/*
 * Checks that a request for help reaches the viewer as the right command, that missing help files
 * are reported, and that the help covers what refers to it. TestHelp puts a link to the help and a
 * shell script named assistant into the test program's folder; the script saves its arguments and
 * its input as notes, which the first test reads back. The last test does without the viewer and
 * opens the help collection directly, comparing it with the ids of the widgets and the links in
 * the pages.
 */
#include "application/shell/right_pane.h"
#include "application/widgets/help_filter.h"
#include "tests/application/shell/running_program.h"
#include "tests/program_folder_lock.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QHelpEngineCore>
#include <QHelpEvent>
#include <QHelpLink>
#include <QRegularExpression>
#include <QTemporaryDir>

using namespace Ostrel;

namespace {

const QString programFolder = QFileInfo(OSTREL_PROGRAM).path();

/// The help next to the test program, with a viewer that writes down the commands it receives.
class TestHelp {
public:
    TestHelp() {
        QFile::link(programFolder + "/Docs", m_folder + "/Docs");
        QFile viewer(m_folder + "/assistant");
        EXPECT_TRUE(viewer.open(QFile::WriteOnly));
        // The shell writes its arguments first, then exec replaces it with cat, which copies
        // standard input to the second note until the input ends. Each start truncates both notes.
        viewer.write("#!/bin/sh\necho \"$@\" > " + notePath("arguments").toUtf8() + "\nexec cat > " +
                     notePath("commands").toUtf8() + "\n");
        viewer.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    ~TestHelp() {
        QFile::remove(m_folder + "/Docs");
        QFile::remove(m_folder + "/assistant");
    }

    /// Returns true if the viewer's only command is to show this page.
    bool shows(const char* url) const {
        // The null character ends the command. It is added as a char because the literal "\0"
        // would append nothing. As the whole note is compared, a second command in it would make
        // the result false.
        const std::string command = std::string("setSource ") + url + '\0';
        return waitFor([&] { return read("commands").toStdString() == command; });
    }
    QByteArray read(const QString& name) const {
        QFile file(notePath(name));
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }

private:
    QString notePath(const QString& name) const { return m_notes.filePath(name); }

    // This is the first member, so the lock is taken before the constructor adds files to the
    // folder and released after the destructor has removed them.
    const ProgramFolderLock m_lock;
    const QString m_folder = QCoreApplication::applicationDirPath();
    const QTemporaryDir m_notes;
};

/// Clicks a widget in "What's This?" mode.
void clickForHelp(QWidget& widget) {
    QHelpEvent event(QEvent::WhatsThis, widget.rect().center(), {});
    QApplication::sendEvent(&widget, &event);
}

} // namespace

TEST(Help, ShowsThePageForTheClickedWidget) {
    const TestHelp help;
    RunningProgram program;
    program.control().rightPane()->setPage(RightPane::Log);
    QWidget* log = nullptr;
    for (QWidget* widget : program.control().findChildren<QWidget*>())
        if (widget->whatsThis() == "Log Viewer")
            log = widget;
    ASSERT_TRUE(log);
    clickForHelp(*log);
    EXPECT_TRUE(help.shows("qthelp://example.ventrock.ostrel/doc/log_viewer.html"));
    const QByteArray docs = QCoreApplication::applicationDirPath().toUtf8() + "/Docs";
    EXPECT_EQ(help.read("arguments"), "-collectionFile " + docs +
                                          "/main.qhc -enableRemoteControl -stylesheet " + docs +
                                          "/viewer.qss\n");

    showHelp("Main");
    EXPECT_TRUE(help.shows("Ostrel.html"));
    showHelp("No such page");
    EXPECT_TRUE(help.shows("qthelp://example.ventrock.ostrel/doc/Ostrel.html"));
    EXPECT_TRUE(program.questions.shownTexts.isEmpty());
}

TEST(Help, ReportsMissingHelpFiles) {
    const ProgramFolderLock withoutHelp;
    RunningProgram program;
    showHelp("Main");
    ASSERT_EQ(program.questions.shownTexts.size(), 1);
    EXPECT_EQ(program.questions.shownTexts[0], "The help file wasn't installed correctly.");
}

TEST(Help, ContainsAllReferencedPagesAndImages) {
    QHelpEngineCore help(programFolder + "/Docs/main.qhc");
    QStringList ids{"Main", "Control Panel Control", "Bottom Pane Review", "Benchmark"};
    {
        RunningProgram program;
        program.addCamera("Camera");
        for (const auto page : {RightPane::ApplicationSettings, RightPane::Log, RightPane::Recordings})
            program.control().rightPane()->setPage(page);
        for (const QWidget* widget : program.control().findChildren<QWidget*>())
            ids += widget->whatsThis();
    }
    // Widgets without a help id have an empty "What's This?" text, which would otherwise be looked
    // up as an id.
    ids.removeAll({});
    ids.removeDuplicates();
    EXPECT_GT(ids.size(), 15);
    for (const QString& id : ids)
        EXPECT_EQ(help.documentsForIdentifier(id).size(), 1) << id.toStdString();

    const QString collection = help.registeredDocumentations().value(0);
    const QList<QUrl> files = help.files(collection, QString());
    // The capture stops at a quote or #, so href="log.html#top" gives log.html, while href="#top"
    // doesn't match because at least one character is needed before the #.
    static const QRegularExpression reference("(?:src|href)=\"([^\"#]+)");
    for (const QUrl& page : files)
        for (auto found = reference.globalMatch(QString::fromUtf8(help.fileData(page))); found.hasNext();) {
            // A relative link is resolved against its own page, because the list of files holds
            // full URLs.
            const QUrl named = page.resolved(found.next().captured(1));
            EXPECT_TRUE(files.contains(named))
                << page.fileName().toStdString() << " names " << named.toString().toStdString();
        }
}
