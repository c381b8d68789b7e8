/*
 * Edits a boolean GenApi node with a check box: the node's value is read into `m_value` and shown
 * from there, and a change of the box starts the inherited update.
 */
#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"

#include <QCheckBox>

GenApiBoolControl::GenApiBoolControl(const GenApi::CBooleanPtr& node, const GenApiWidgetOptions& options,
                                     QWidget* parent)
    : GenApiWidget(node.node(), options, parent), m_boolean(node), m_box(new QCheckBox) {
    begin(m_box);
    connect(m_box, &QCheckBox::stateChanged, this, &GenApiBoolControl::updateNode);
}

// An unreadable node keeps the previous value, which is false at first.
void GenApiBoolControl::readFeature() {
    if (isReadable())
        m_value = m_boolean->GetValue();
}

void GenApiBoolControl::writeFeature() {
    m_boolean->SetValue(m_box->isChecked());
}

void GenApiBoolControl::showFeature() {
    m_box->setChecked(m_value);
}
