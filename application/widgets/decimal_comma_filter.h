#pragma once

#include <QObject>

namespace Ostrel {

/// Lives with the program: in all fields for numbers, drivers' and modules' too, a comma counts as a
/// decimal point, typed or pasted. Else it would be taken for the separator of thousands.
class DecimalCommaFilter : public QObject {
    Q_OBJECT

public:
    DecimalCommaFilter();

    bool eventFilter(QObject* object, QEvent* event) override;
};

} // namespace Ostrel
