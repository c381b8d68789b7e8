/*
 * Puts the program's questions, messages and file choices to the user as Qt dialogs. Simple
 * messages go through `showBox`, while `overwrite` builds its own box; both end in `show`, which
 * blocks until there is an answer. `parentWindow` is asked anew for each of these dialogs, because
 * the window on top changes. Progress is different: its dialog doesn't block but goes to the
 * caller, who updates it and asks whether it was canceled.
 */
#include "application/shell/message_boxes.h"

#include "application/engine/application.h"
#include "application/shell/generic_file_filter_dialog.h"
#include "application/shell/splash_screen.h"
#include "application/shell/window_manager.h"
#include "application/widgets/file_filter_settings.h"
#include "common/common_qt/qt_helper.h"
#include "common/system/run_in_background.h"

#include <QApplication>
#include <QDesktopServices>
#include <QDir>
#include <QFileDialog>
#include <QInputDialog>
#include <QLabel>
#include <QMessageBox>
#include <QProgressDialog>
#include <QPushButton>
#include <QUrl>

namespace Ostrel {

namespace {

// Prefers the active modal window, so that a new dialog opens in front of it, and otherwise takes
// the control window. For a progress dialog on top of a settings dialog, the result is the
// settings dialog. Returns null while the application or its window manager doesn't exist yet; the
// dialog then has no parent.
QWidget* parentWindow() {
    QWidget* window = QApplication::activeModalWidget();
    // Don't use a progress dialog as the parent: it closes by itself, and would also close a message box that
    // is still open.
    while (qobject_cast<QProgressDialog*>(window))
        window = window->parentWidget();
    if (window)
        return window;
    const WindowManager* windows = theApplication ? theApplication->windowManager() : nullptr;
    return windows ? windows->controlWindow() : nullptr;
}

QMessageBox::StandardButton show(QMessageBox& box, QMessageBox::StandardButton defaultButton) {
    // File names can look like HTML.
    box.setTextFormat(Qt::PlainText);
    // Blocks the parent window and the windows above it in the hierarchy, but not unrelated
    // windows.
    box.setWindowModality(Qt::WindowModal);
    box.setDefaultButton(defaultButton);
    return QMessageBox::StandardButton(box.exec());
}

QMessageBox::StandardButton showBox(QMessageBox::Icon icon, const QString& title, const QString& text,
                                    QMessageBox::StandardButtons buttons = QMessageBox::Ok,
                                    QMessageBox::StandardButton defaultButton = QMessageBox::Ok) {
    QMessageBox box(icon, title, text, buttons, parentWindow());
    return show(box, defaultButton);
}

class ProgressDialog : public Questions::Progress {
public:
    // The range from 0 to 0 makes the bar a busy indicator until `update` sets a total.
    ProgressDialog(const QString& title, const QString& cancelText)
        : m_dialog({}, cancelText, 0, 0, parentWindow()) {
        m_dialog.setWindowTitle(title);
        QLabel* text = CommonQt::plainLabel();
        text->setAlignment(Qt::AlignCenter);
        m_dialog.setLabel(text);
        m_dialog.setWindowModality(Qt::WindowModal);
        m_dialog.setMinimumDuration(0);
        // Without this line and the next, the dialog would reset and hide itself once the value
        // reaches the maximum, for example at 5 of 5, although its owner may still have work to
        // do.
        m_dialog.setAutoClose(false);
        m_dialog.setAutoReset(false);
        m_dialog.show();
    }

    void update(const QString& text, int done, int total) override {
        m_dialog.setLabelText(text);
        // The maximum comes first, because a value beyond it is ignored: if the total grows from 5
        // to 10 with 7 done, 7 would be dropped otherwise.
        m_dialog.setMaximum(total);
        // For a modal dialog, `setValue` also processes events. This lets a click on Cancel
        // through, but other handlers can run during this call too.
        m_dialog.setValue(done);
    }
    bool isCanceled() const override { return m_dialog.wasCanceled(); }

private:
    QProgressDialog m_dialog;
};

} // namespace

MessageBoxes::MessageBoxes(SplashScreen* splash) : m_splash(splash) {}

Questions::Overwrite MessageBoxes::overwrite(const QString& path) {
    // The table serves both to create the buttons and to translate the chosen one, so a further
    // answer needs just one more row.
    constexpr struct {
        QMessageBox::StandardButton button;
        Overwrite meaning;
        const char* toolTip;
    } answers[] = {
        {QMessageBox::Yes, Overwrite::Yes, "Overwrite the existing file"},
        {QMessageBox::YesToAll, Overwrite::YesToAll, "Always overwrite existing files and do not ask again"},
        {QMessageBox::No, Overwrite::No, "Do not overwrite the existing file"},
        {QMessageBox::NoToAll, Overwrite::NoToAll, "Never overwrite existing files and do not ask again"},
        {QMessageBox::Cancel, Overwrite::Cancel, "Cancel the export operation"},
    };
    QMessageBox box(QMessageBox::Warning, QCoreApplication::applicationName(),
                    "The file \"" + path +
                        "\" already exists!\n\nDo you want to overwrite the existing file?",
                    {}, parentWindow());
    box.setObjectName("EXPORT_OVERWRITE_MESSAGE_BOX");
    for (const auto& answer : answers)
        box.addButton(answer.button)->setToolTip(answer.toolTip);
    // No is the default, so pressing Enter keeps the existing file.
    const QMessageBox::StandardButton chosen = show(box, QMessageBox::No);
    for (const auto& answer : answers)
        if (answer.button == chosen)
            return answer.meaning;
    // The program is exiting and has closed the message box.
    return Overwrite::Cancel;
}

// Only the Yes button gives true, so closing the box in another way counts as No.
bool MessageBoxes::ask(const QString& title, const QString& text, bool defaultAnswer) {
    return showBox(QMessageBox::Question, title, text, QMessageBox::Yes | QMessageBox::No,
                   defaultAnswer ? QMessageBox::Yes : QMessageBox::No) == QMessageBox::Yes;
}

void MessageBoxes::inform(const QString& title, const QString& text) {
    showBox(QMessageBox::Information, title, text);
}

void MessageBoxes::warn(const QString& title, const QString& text) {
    showBox(QMessageBox::Warning, title, text);
}

void MessageBoxes::complain(const QString& title, const QString& text) {
    showBox(QMessageBox::Critical, title, text);
}

// Distinguishes an empty text from a canceled dialog: OK with an empty field gives an empty
// string, and Cancel gives `nullopt`.
std::optional<QString> MessageBoxes::enterText(const QString& title, const QString& label,
                                               const QString& text) {
    bool accepted = false;
    const QString entered =
        QInputDialog::getText(parentWindow(), title, label, QLineEdit::Normal, text, &accepted);
    return accepted ? std::optional(entered) : std::nullopt;
}

QString MessageBoxes::chooseFolder(const QString& title, const QString& startFolder) {
    // The dialog accesses the drive of its start folder. If this drive doesn't respond, start in the home
    // folder.
    const auto isThere = Common::runInBackground([startFolder] { return QFileInfo::exists(startFolder); });
    // Waits at most 300 milliseconds. Only the arrival of an answer counts, not the answer itself,
    // so a folder that is missing on a responsive drive is still passed to the dialog. The lambda
    // has its own copy of the path, because the check may outlast this function.
    const bool hasResponded = isThere.wait_for(std::chrono::milliseconds(300)) == std::future_status::ready;
    return QFileDialog::getExistingDirectory(parentWindow(), title,
                                             hasResponded ? startFolder : QDir::homePath(),
                                             QFileDialog::ShowDirsOnly | QFileDialog::DontResolveSymlinks);
}

std::unique_ptr<Questions::Progress> MessageBoxes::showProgress(const QString& title,
                                                                const QString& cancelText) {
    return std::make_unique<ProgressDialog>(title, cancelText);
}

void MessageBoxes::showSplashMessage(const QString& text, int minimumSeconds) {
    if (m_splash)
        m_splash->showStep(text, minimumSeconds);
}

// Qt keeps override cursors on a stack, so each call with true needs one with false. After two
// calls with true, the first false still leaves the wait cursor.
void MessageBoxes::setWaitCursor(bool waiting) {
    if (waiting)
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    else
        QGuiApplication::restoreOverrideCursor();
}

// The result is empty if the user declines the search, and also if the file dialog is canceled.
QString MessageBoxes::findModule(const QString& module) {
    if (!ask(QCoreApplication::applicationName(),
             "Can't find module \"" + module + "\". Do you want to search for this module?", true))
        return {};
    return QFileDialog::getOpenFileName(parentWindow(), QCoreApplication::applicationName(),
                                        QCoreApplication::applicationDirPath(), "Modules (*.so)");
}

bool MessageBoxes::openDocument(const QString& path) {
    return QDesktopServices::openUrl(QUrl::fromLocalFile(path));
}

// Shows the given widget or, without one, a form generated from the filter. The constructor of the
// dialog returns only when the user has answered. The form belongs to the dialog, which lives
// until the end of the function, so `apply` can still use it.
bool MessageBoxes::editSettings(QWidget* parent, QWidget* widget, ExportFilterWrapper& filter) {
    auto* form = widget ? nullptr : new FileFilterSettings(filter.shared_from_this(), true);
    const GenericFileFilterDialog dialog(parent, widget ? widget : form);
    if (dialog.wasAccepted() && form)
        form->apply();
    return dialog.wasAccepted();
}

// The filter must already be owned by a `shared_ptr`. The form gets no parent here, so the caller
// has to take care of it.
QWidget* MessageBoxes::settingsForm(ExportFilterWrapper& filter, bool hideApply) {
    return new FileFilterSettings(filter.shared_from_this(), hideApply);
}

} // namespace Ostrel
