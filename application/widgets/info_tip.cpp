/*
 * Builds a titled group box whose only content is a label that wraps its text.
 */
#include "application/widgets/info_tip.h"

#include <QLabel>
#include <QVBoxLayout>

namespace Ostrel {

InfoTip::InfoTip(const QString& text) : QGroupBox("Tip") {
    auto* label = new QLabel(text);
    label->setWordWrap(true);
    (new QVBoxLayout(this))->addWidget(label);
}

} // namespace Ostrel
