#include "application/widgets/validation_error_label.h"

namespace Ostrel {

ValidationErrorLabel::ValidationErrorLabel() {
    setFrameShape(QFrame::Box);
    setFrameShadow(QFrame::Sunken);
    setMinimumHeight(30);
    setMargin(4);
    setAlignment(Qt::AlignCenter);
    setWordWrap(true);
    // The error can contain text from a camera, which mustn't be interpreted as HTML.
    setTextFormat(Qt::PlainText);
    hide();
}

void ValidationErrorLabel::setError(const QString& error) {
    setText(error);
    setVisible(!error.isEmpty());
}

} // namespace Ostrel
