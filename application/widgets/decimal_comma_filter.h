#pragma once

#include <QObject>

namespace Ostrel {

/// Accepts a comma as the decimal point in all number fields, including those of drivers and modules, whether
/// it is typed or pasted. Otherwise Qt would treat the comma as a thousands separator.
///
/// One object is created when the program starts.
class DecimalCommaFilter : public QObject {
    Q_OBJECT

public:
    DecimalCommaFilter();

    bool eventFilter(QObject* object, QEvent* event) override;
};

} // namespace Ostrel
