#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"

#include <QLineEdit>

GenApiStringControl::GenApiStringControl(const GenApi::CStringPtr& node, const GenApiWidgetOptions& options,
                                         QWidget* parent)
    : GenApiWidget(node.node(), options, parent), m_string(node), m_line(new QLineEdit) {
    begin(m_line);
    connect(m_line, &QLineEdit::editingFinished, this, &GenApiStringControl::updateNode);
}

void GenApiStringControl::readFeature() {
    if (isReadable())
        m_value = QString::fromStdString(m_string->ToString());
}

void GenApiStringControl::writeFeature() {
    m_string->SetValue(m_line->text().toStdString());
}

/// What isn't UTF-8 looks otherwise here than in the camera: it would be damaged.
bool GenApiStringControl::isEdited() const {
    return m_line->text() != m_value;
}

void GenApiStringControl::showFeature() {
    m_line->setText(m_value);
}
