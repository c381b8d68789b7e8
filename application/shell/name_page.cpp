/*
 * Wires a line edit and an error label into a wizard page that checks the name on each change of
 * the text. Every change emits completeChanged(), on which the wizard asks isComplete() again and
 * enables or disables its button. The label and isComplete() both go through validationError(), so
 * that message and button follow the same rules.
 */
#include "application/shell/name_page.h"

#include "application/engine/name_check.h"
#include "application/widgets/validation_error_label.h"

#include <QLineEdit>
#include <QVBoxLayout>

namespace Ostrel {

NamePage::NamePage(const Texts& texts, std::function<QString()> propose,
                   std::function<bool(const QString&)> isTaken)
    : m_takenText(texts.isTaken),
      m_propose(std::move(propose)),
      m_isTaken(std::move(isTaken)),
      m_edit(new QLineEdit),
      m_message(new ValidationErrorLabel) {
    setTitle(texts.title);
    setSubTitle(texts.subtitle);
    m_edit->setToolTip(texts.toolTip);

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_edit);
    layout->addWidget(m_message);
    connect(m_edit, &QLineEdit::textChanged, this, [this](const QString& name) {
        // While the field is empty, keep showing the error for the previous name.
        if (!name.isEmpty())
            m_message->setError(validationError());
        emit completeChanged();
    });
}

QString NamePage::name() const {
    return m_edit->text();
}

void NamePage::initializePage() {
    // If the proposal equals the text already in the field, textChanged isn't emitted and the
    // label stays as it is.
    m_edit->setText(m_propose());
    // Typing replaces the proposed name.
    m_edit->selectAll();
}

bool NamePage::isComplete() const {
    return !name().isEmpty() && validationError().isEmpty();
}

QString NamePage::validationError() const {
    const QString name = m_edit->text();
    if (m_isTaken(name))
        return m_takenText;
    // A name of spaces only is left to the next check, whose message fits it better. An empty name
    // passes both checks, so isComplete() tests for it separately.
    if (!isValidName(name) && !name.trimmed().isEmpty())
        return "Camera names must only contain numbers, letters, spaces, underscores, or dashes!  Please "
               "enter "
               "a different name";
    if (name != name.trimmed())
        return "Camera names may not start or end with a space! Please enter a different name";
    return {};
}

} // namespace Ostrel
