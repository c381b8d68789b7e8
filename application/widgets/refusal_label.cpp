#include "application/widgets/refusal_label.h"

namespace Ostrel {

RefusalLabel::RefusalLabel() {
    setFrameShape(QFrame::Box);
    setFrameShadow(QFrame::Sunken);
    setMinimumHeight(30);
    setMargin(4);
    setAlignment(Qt::AlignCenter);
    setWordWrap(true);
    // A camera's own words may be in it.
    setTextFormat(Qt::PlainText);
    hide();
}

void RefusalLabel::setRefusal(const QString& refusal) {
    setText(refusal);
    setVisible(!refusal.isEmpty());
}

} // namespace Ostrel
