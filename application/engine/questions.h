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
    /// Null brings back the base.
    static void install(std::unique_ptr<Questions> questions);

    enum class Overwrite { Yes, YesToAll, No, NoToAll, Cancel };
    virtual Overwrite overwrite(const QString& path);

    virtual bool ask(const QString& title, const QString& text, bool defaultAnswer);
    virtual void inform(const QString& title, const QString& text);
    virtual void warn(const QString& title, const QString& text);
    /// That something failed; this base only warns.
    virtual void complain(const QString& title, const QString& text);
    /// Nothing when the user cancels.
    virtual std::optional<QString> enterText(const QString& title, const QString& label, const QString& text);

    /// An existing folder, first looked for in the one given; empty when the user cancels.
    virtual QString chooseFolder(const QString& title, const QString& startFolder);

    /// How far a long piece of work is, as long as the object lives. This base shows nothing and
    /// is never cancelled.
    class Progress {
    public:
        virtual ~Progress() = default;
        virtual void update(const QString& /*text*/, int /*done*/, int /*total*/) {}
        virtual bool isCanceled() const { return false; }
    };
    virtual std::unique_ptr<Progress> showProgress(const QString& title, const QString& cancelText);

    /// A message of the start-up, shown for so many seconds at least.
    virtual void showSplashMessage(const QString& text, int minimumSeconds);
    /// Calls nest: use `WaitCursor`.
    virtual void setWaitCursor(bool waiting);

    /// A module that isn't in its folder: whether to search for it, and where it was found.
    virtual QString findModule(const QString& module);

    /// Shows the file in the desktop's own viewer; false when the desktop has none for it.
    virtual bool openDocument(const QString& path);

    /// Shows the filter's own settings widget, or the form generated from its settings when
    /// `widget` is null; true when it was accepted and applied.
    virtual bool editSettings(QWidget* parent, QWidget* widget, ExportFilterWrapper& filter);
    /// A new form generated from the filter's settings, for the caller to place in a window.
    virtual QWidget* settingsForm(ExportFilterWrapper& filter, bool hideApply);
};

/// Shows that the program is busy, for a scope in the main thread.
class WaitCursor {
public:
    WaitCursor() { Questions::instance().setWaitCursor(true); }
    ~WaitCursor() { Questions::instance().setWaitCursor(false); }
    WaitCursor(const WaitCursor&) = delete;
    WaitCursor& operator=(const WaitCursor&) = delete;
};

} // namespace Ostrel
