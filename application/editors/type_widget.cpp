/*
 * Creates the row, without margins, that `add` and `addReset` fill.
 */
#include "application/editors/type_widget.h"

namespace Ostrel {

TypeWidget::TypeWidget() : m_layout(new QHBoxLayout(this)) {
    m_layout->setContentsMargins(0, 0, 0, 0);
}

} // namespace Ostrel
