#pragma once

#include "application/engine/questions.h"

#include <QPointer>

namespace Ostrel {

class SplashScreen;

/// Implements the engine's `Questions` with dialogs. They open above the active modal dialog, or above the
/// control window if there is none. Main thread only.
///
/// To ask or inform the user, call `Questions::instance()` instead of opening a message box, so that tests
/// can answer.
class MessageBoxes : public Questions {
public:
    /// Shows start-up messages on `splash` for as long as it exists. `splash` can be null.
    explicit MessageBoxes(SplashScreen* splash);

    Overwrite overwrite(const QString& path) override;
    bool ask(const QString& title, const QString& text, bool defaultAnswer) override;
    void inform(const QString& title, const QString& text) override;
    void warn(const QString& title, const QString& text) override;
    void complain(const QString& title, const QString& text) override;
    std::optional<QString> enterText(const QString& title, const QString& label,
                                     const QString& text) override;
    QString chooseFolder(const QString& title, const QString& startFolder) override;
    std::unique_ptr<Progress> showProgress(const QString& title, const QString& cancelText) override;
    void showSplashMessage(const QString& text, int minimumSeconds) override;
    void setWaitCursor(bool waiting) override;
    QString findModule(const QString& module) override;
    bool openDocument(const QString& path) override;
    bool editSettings(QWidget* parent, QWidget* widget, ExportFilterWrapper& filter) override;
    QWidget* settingsForm(ExportFilterWrapper& filter, bool hideApply) override;

private:
    QPointer<SplashScreen> m_splash;
};

} // namespace Ostrel
