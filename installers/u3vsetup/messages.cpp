#include "installers/u3vsetup/messages.h"

#include <QMessageBox>

namespace {

int show(QWidget* parent, QMessageBox::Icon icon, const QString& title, const QString& text,
         QMessageBox::StandardButtons buttons) {
    QMessageBox box(icon, title, text, buttons, parent);
    box.setTextFormat(Qt::PlainText);
    // Let the user copy the text, because it may contain a command to type.
    box.setTextInteractionFlags(Qt::TextSelectableByMouse);
    return box.exec();
}

} // namespace

void showError(QWidget* parent, const QString& text) {
    show(parent, QMessageBox::Critical, "USB3 Vision Installer", text, QMessageBox::Ok);
}

bool ask(QWidget* parent, const QString& title, const QString& text) {
    return show(parent, QMessageBox::Question, title, text, QMessageBox::Yes | QMessageBox::No) ==
           QMessageBox::Yes;
}
