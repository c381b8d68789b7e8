/*
 * Builds a form for renaming a video window and checks the name as the user types. An accepted
 * name is applied at once, without a confirmation step; a rejected one leaves the window's last
 * accepted name in place and shows the reason below the field.
 */
#include "application/shell/window_settings_page.h"

#include "application/engine/application.h"
#include "application/shell/window_manager.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/validation_error_label.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QLineEdit>

namespace Ostrel {

WindowSettingsPage::WindowSettingsPage(VideoWindow* window)
    : m_window(window), m_message(new ValidationErrorLabel) {
    HelpFilter::addHelp(this, "Window Settings");
    auto* name = new QLineEdit(window->name());
    name->setToolTip("Window Name");
    connect(name, &QLineEdit::textEdited, this, &WindowSettingsPage::onTextEdited_Name);

    // Created without a parent; adding it to the page's layout below makes the page its owner.
    auto* group = new QGroupBox("Video Window Settings");
    auto* form = new QFormLayout(group);
    form->setFormAlignment(Qt::AlignTop);
    form->addRow("Window Name", name);
    form->addRow(m_message);

    auto* layout = new QVBoxLayout(this);
    layout->setAlignment(Qt::AlignTop);
    layout->addWidget(group);
}

void WindowSettingsPage::onTextEdited_Name(const QString& name) {
    const VideoWindow* other = theApplication->windowManager()->windowNamed(name);
    QString error;
    if (other)
        error = "A window with this name already exists! Please enter a different name";
    else if (name.trimmed().isEmpty())
        error = "Window name cannot be empty";
    else
        m_window->setName(name);
    m_message->setError(error);
}

} // namespace Ostrel
