#include "application/widgets/decimal_comma_filter.h"

#include <QApplication>
#include <QDoubleSpinBox>
#include <QDoubleValidator>
#include <QKeyEvent>
#include <QLineEdit>
#include <QRegularExpression>

namespace Ostrel {

namespace {

/// The fractional part of a number, which fields for whole numbers don't accept.
const QRegularExpression fraction(R"((?<=\d)\.\d*)");

/// Replaces decimal commas with points before the field's own validator checks the text.
class CommaReader : public QValidator {
public:
    CommaReader(const QValidator& limits, QLineEdit* field) : QValidator(field), m_limits(limits) {}

    State validate(QString& text, int& position) const override {
        // Only replace commas in the number, not in the spin box's suffix.
        const QObject* box = parent()->parent();
        const QString unit = box ? box->property("suffix").toString() : QString();
        const int end = text.size() - (text.endsWith(unit) ? unit.size() : 0);
        for (int index = 0; index < end; ++index)
            if (text[index] == ',')
                text[index] = '.';
        const State state = m_limits.validate(text, position);
        if (state != Invalid || !qobject_cast<const QSpinBox*>(box))
            return state;
        // Accept a fraction in a field for whole numbers while the user is typing. If only the decimal point
        // were rejected, typing "1.5" would result in 15. `eventFilter` removes the fraction when the number
        // is entered.
        QString whole = text;
        whole.remove(fraction);
        int unused = 0;
        return whole != text && m_limits.validate(whole, unused) == Acceptable ? Intermediate : Invalid;
    }
    void fixup(QString& text) const override { m_limits.fixup(text); }

private:
    const QValidator& m_limits;
};

bool isForNumbers(const QLineEdit& field) {
    return qobject_cast<const QDoubleValidator*>(field.validator()) ||
           qobject_cast<const QDoubleSpinBox*>(field.parent()) ||
           qobject_cast<const QSpinBox*>(field.parent());
}

} // namespace

DecimalCommaFilter::DecimalCommaFilter() {
    qApp->installEventFilter(this);
}

bool DecimalCommaFilter::eventFilter(QObject* object, QEvent* event) {
    // Qt sends this event once, before the field is first shown.
    if (event->type() == QEvent::Polish)
        if (auto* field = qobject_cast<QLineEdit*>(object);
            field && field->validator() && isForNumbers(*field))
            field->setValidator(new CommaReader(*field->validator(), field));
    // On these events, the spin box reads its text. Remove the fraction first, otherwise the spin box would
    // restore its previous value.
    const bool isTaken =
        event->type() == QEvent::FocusOut ||
        (event->type() == QEvent::KeyPress && (static_cast<QKeyEvent*>(event)->key() == Qt::Key_Return ||
                                               static_cast<QKeyEvent*>(event)->key() == Qt::Key_Enter));
    if (auto* box = isTaken ? qobject_cast<QSpinBox*>(object) : nullptr)
        if (auto* field = box->findChild<QLineEdit*>(); field->text().contains(fraction))
            field->setText(field->text().remove(fraction));
    return false;
}

} // namespace Ostrel
