/*
 * Wraps a settings widget in a dialog that runs inside its own constructor, so a finished object
 * already holds the user's answer.
 */
#include "application/shell/generic_file_filter_dialog.h"

#include <QPushButton>
#include <QVBoxLayout>

namespace Ostrel {

GenericFileFilterDialog::GenericFileFilterDialog(QWidget* parent, QWidget* settings) : QDialog(parent) {
    setWindowTitle(settings->windowTitle());
    auto* layout = new QVBoxLayout(this);
    layout->setAlignment(Qt::AlignTop);
    // Adding the widget to the layout makes the dialog its parent, so it is deleted together with
    // the dialog.
    layout->addWidget(settings);
    auto* buttons = new QHBoxLayout;
    buttons->setAlignment(Qt::AlignCenter);
    layout->addLayout(buttons);
    const auto add = [&](const QString& text, void (QDialog::*slot)()) {
        auto* button = new QPushButton(text);
        connect(button, &QPushButton::clicked, this, slot);
        buttons->addWidget(button);
        return button;
    };
    // Otherwise, pressing Enter would click the first button of the settings.
    add("OK", &QDialog::accept)->setDefault(true);
    add("Cancel", &QDialog::reject);
    // Blocks until the user answers; `result()` then keeps the outcome for `wasAccepted`.
    exec();
}

bool GenericFileFilterDialog::wasAccepted() const {
    return result() == Accepted;
}

} // namespace Ostrel
