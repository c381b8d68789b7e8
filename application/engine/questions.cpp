/*
 * Supplies default answers for a program without windows. Callers get the current object from
 * `instance`, which falls back to a static one whose functions refuse, cancel or do nothing.
 * `install` swaps the object for all later calls.
 */
#include "application/engine/questions.h"

namespace Ostrel {

namespace {
std::unique_ptr<Questions> installed;
}

Questions& Questions::instance() {
    static Questions answersNo;
    return installed ? *installed : answersNo;
}

void Questions::install(std::unique_ptr<Questions> questions) {
    // Destroys the previously installed object, so a reference to it from `instance` must not be
    // used afterwards.
    installed = std::move(questions);
}

Questions::Overwrite Questions::overwrite(const QString&) {
    return Overwrite::No;
}
bool Questions::ask(const QString&, const QString&, bool) {
    return false;
}
void Questions::inform(const QString&, const QString&) {}
void Questions::warn(const QString&, const QString&) {}
void Questions::complain(const QString& title, const QString& text) {
    warn(title, text);
}
std::optional<QString> Questions::enterText(const QString&, const QString&, const QString&) {
    return {};
}
QString Questions::chooseFolder(const QString&, const QString&) {
    return {};
}
std::unique_ptr<Questions::Progress> Questions::showProgress(const QString&, const QString&) {
    // An object rather than null, so callers can update it without a check.
    return std::make_unique<Progress>();
}
void Questions::showSplashMessage(const QString&, int) {}
void Questions::setWaitCursor(bool) {}
QString Questions::findModule(const QString&) {
    return {};
}
bool Questions::openDocument(const QString&) {
    return false;
}
bool Questions::editSettings(QWidget*, QWidget*, ExportFilterWrapper&) {
    return false;
}
QWidget* Questions::settingsForm(ExportFilterWrapper&, bool) {
    return nullptr;
}

} // namespace Ostrel
