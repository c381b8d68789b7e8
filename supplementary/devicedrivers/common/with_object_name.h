#pragma once

#include <QObject>
#include <QString>

namespace DeviceDriver {

/// Names a dialog's control after its number, and returns the control.
template <typename Control>
Control* withObjectName(int identifier, Control* control) {
    control->setObjectName(QString::number(identifier));
    return control;
}

} // namespace DeviceDriver
