/*
 * Builds the whole dialog in its constructor: icon and build information at the top, a row of
 * buttons below. The texts and paths come from QCoreApplication, so the application's name,
 * version, organization and domain must be set before the dialog is created. A click on a button
 * first closes the dialog and then opens a help page, a document in the program's folder, or the
 * updater.
 */
#include "application/shell/about_dialog.h"

#include "application/engine/questions.h"
#include "application/widgets/help_filter.h"

#include <QCoreApplication>
#include <QDate>
#include <QDir>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QLabel>
#include <QProcess>
#include <QPushButton>

#include <algorithm>

namespace Ostrel {

namespace {

void openDocument(const QString& path) {
    if (!Questions::instance().openDocument(path))
        Questions::instance().warn(QCoreApplication::applicationName(),
                                   "Your desktop has no program that shows \"" + path + "\".");
}

// Compares the full path of `program` with the target of each process's "exe" link, so a program
// with the same name in another folder doesn't count. Folders in /proc without such a link give an
// empty string, which matches no path.
bool isRunning(const QString& program) {
    const QStringList processes = QDir("/proc").entryList(QDir::Dirs);
    return std::ranges::any_of(processes, [&](const QString& process) {
        return QFile::symLinkTarget("/proc/" + process + "/exe") == program;
    });
}

} // namespace

AboutDialog::AboutDialog(QWidget* parent) : QDialog(parent, Qt::WindowTitleHint | Qt::WindowCloseButtonHint) {
    const QString program = QCoreApplication::applicationName();
    setWindowTitle("About " + program);

    auto* picture = new QLabel;
    picture->setPixmap(QIcon(":/images/icons/ostrel.ico").pixmap(64, 64));
    // The last arg() call replaces %3 to %6 in a single pass, so a percent sign in one of these
    // values isn't taken for a placeholder. The build time is the moment when this source file was
    // compiled.
    auto* text =
        new QLabel(QString("%1™ © %2 %3 All rights reserved.<br>"
                           "<br><b>Build Information:</b>"
                           "<br>Version: %4 (64-bit)"
                           "<br>Built: %5"
                           "<br><br><b>Technical Support:</b>"
                           "<br>https://www.%6"
                           "<br><br><b>3<sup>rd</sup> Party Libraries</b>"
                           "<br>This software uses libraries from FFmpeg under the GPL, version 2 or later."
                           "<br>This software uses libraries from Qt under the LGPLv3."
                           "<br>Their source code comes with your Linux distribution:"
                           "<br><code>apt-get source ffmpeg qtbase-opensource-src</code>")
                       .arg(program)
                       .arg(QDate::currentDate().year())
                       .arg(QCoreApplication::organizationName(), QCoreApplication::applicationVersion(),
                            __DATE__ " " __TIME__, QCoreApplication::organizationDomain()));
    text->setTextInteractionFlags(Qt::TextSelectableByMouse);

    auto* top = new QHBoxLayout;
    top->addWidget(picture, 0, Qt::AlignTop);
    top->addSpacing(10);
    top->addWidget(text, 1);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    const auto addButton = [&](const QString& label, const QString& toolTip, auto open) {
        auto* button = new QPushButton(label);
        button->setToolTip(toolTip);
        // `open` is copied into the slot, because the parameter of addButton no longer exists when
        // the user clicks.
        connect(button, &QPushButton::clicked, this, [this, open] {
            accept();
            open();
        });
        buttons->addWidget(button);
    };
    const QString folder = QCoreApplication::applicationDirPath();
    addButton("User Guide", "Open on-line software user guide", [] { showHelp("Main"); });
    addButton("Release Notes", "View release notes",
              [=] { openDocument(folder + "/Docs/release_notes.pdf"); });
    addButton("Licenses", "View 3rd-party software license information",
              [=] { openDocument(folder + "/Legal"); });
    const QString updater = folder + "/Ostrel_Updater";
    // Checked once, while the dialog is built. Without an executable updater there, the button
    // isn't created.
    if (QFileInfo(updater).isExecutable())
        addButton("Check For Updates", "Check for a software update", [=] {
            // Looked up at the time of the click. If either program is running, the click only
            // closes the dialog.
            if (!isRunning(updater) && !isRunning(updater + "_Assist"))
                QProcess::startDetached(updater, {});
        });

    auto* layout = new QVBoxLayout(this);
    layout->addLayout(top);
    layout->addSpacing(10);
    layout->addLayout(buttons);
}

} // namespace Ostrel
