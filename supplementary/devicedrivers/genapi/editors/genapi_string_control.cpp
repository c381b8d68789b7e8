#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"

#include <QLineEdit>

GenApiStringControl::GenApiStringControl(const GenApi::CStringPtr& node, const GenApiWidgetOptions& options,
                                         QWidget* parent)
    : GenApiWidget(node.node(), options, parent), m_string(node), m_line(new QLineEdit) {
    begin(m_line);
    connect(m_line, &QLineEdit::editingFinished, this, &GenApiStringControl::updateNode);
}

void GenApiStringControl::readFeature() {
    if (!isReadable())
        return;
    const std::string text = m_string->ToString();
    m_value = QString::fromStdString(text);
    // Some cameras still have strings that aren't encoded in UTF-8. Show them as Latin-1.
    if (m_value.contains(QChar::ReplacementCharacter))
        m_value = QString::fromLatin1(text.data(), int(text.size()));
}

void GenApiStringControl::writeFeature() {
    m_string->SetValue(m_line->text().toStdString());
}

/// Returns false if the user hasn't changed the text. It must not be written then: writing would convert a
/// string that isn't UTF-8, but other programs read it as it is.
bool GenApiStringControl::isEdited() const {
    return m_line->text() != m_value;
}

void GenApiStringControl::showFeature() {
    m_line->setText(m_value);
}
