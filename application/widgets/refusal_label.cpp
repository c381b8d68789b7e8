#include "application/widgets/refusal_label.h"

namespace Ostrel {

RefusalLabel::RefusalLabel() {
    setFrameShape(QFrame::Box);
    setFrameShadow(QFrame::Sunken);
    setMinimumHeight(30);
    setMargin(4);
    setAlignment(Qt::AlignCenter);
    setWordWrap(true);
    hide();
}

void RefusalLabel::setRefusal(const QString& refusal) {
    setText(refusal);
    setVisible(!refusal.isEmpty());
}

} // namespace Ostrel
