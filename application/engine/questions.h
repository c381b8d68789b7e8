#pragma once

#include <QString>

#include <memory>
#include <optional>

class QWidget;

namespace Ostrel {

class ExportFilterWrapper;

/// How the engine talks to the user: questions, messages, progress and dialogs.
///
/// The engine uses Qt Core only, so the program installs an implementation that opens windows. Tests install
/// their own. This base class is used if none is installed: it answers every question with "No", so that a
/// program without a screen never waits for a click. Main thread only.
class Questions {
public:
    virtual ~Questions() = default;

    static Questions& instance();
    /// Null restores the base class.
    static void install(std::unique_ptr<Questions> questions);

    enum class Overwrite { Yes, YesToAll, No, NoToAll, Cancel };
    virtual Overwrite overwrite(const QString& path);

    virtual bool ask(const QString& title, const QString& text, bool defaultAnswer);
    virtual void inform(const QString& title, const QString& text);
    virtual void warn(const QString& title, const QString& text);
    /// Reports a failure. This base class calls `warn`.
    virtual void complain(const QString& title, const QString& text);
    /// Returns nothing if the user cancels.
    virtual std::optional<QString> enterText(const QString& title, const QString& label, const QString& text);

    /// Lets the user choose an existing folder, starting in `startFolder`. Returns an empty string if the
    /// user cancels.
    virtual QString chooseFolder(const QString& title, const QString& startFolder);

    /// Shows the progress of long work until it is destroyed. This base class shows nothing and is never
    /// canceled.
    class Progress {
    public:
        virtual ~Progress() = default;
        virtual void update(const QString& /*text*/, int /*done*/, int /*total*/) {}
        virtual bool isCanceled() const { return false; }
    };
    virtual std::unique_ptr<Progress> showProgress(const QString& title, const QString& cancelText);

    /// Shows a message on the splash screen for at least `minimumSeconds`.
    virtual void showSplashMessage(const QString& text, int minimumSeconds);
    /// Calls can be nested. Use `WaitCursor` instead of calling this directly.
    virtual void setWaitCursor(bool waiting);

    /// Asks whether to search for a module that isn't in its folder. Returns the file that the user has
    /// chosen, or an empty string.
    virtual QString findModule(const QString& module);

    /// Opens a file in the desktop's viewer. Returns false if the desktop has none for this type of file.
    virtual bool openDocument(const QString& path);

    /// Shows the filter's own settings widget or, if `widget` is null, a form generated from the filter's
    /// settings. Returns true if the user accepted and the settings were applied.
    virtual bool editSettings(QWidget* parent, QWidget* widget, ExportFilterWrapper& filter);
    /// Returns a new form generated from the filter's settings, for the caller to add to a window.
    virtual QWidget* settingsForm(ExportFilterWrapper& filter, bool hideApply);
};

/// Shows a wait cursor until it is destroyed. Main thread only.
class WaitCursor {
public:
    WaitCursor() { Questions::instance().setWaitCursor(true); }
    ~WaitCursor() { Questions::instance().setWaitCursor(false); }
    WaitCursor(const WaitCursor&) = delete;
    WaitCursor& operator=(const WaitCursor&) = delete;
};

} // namespace Ostrel
