#pragma once

#include <QObject>
#include <QString>

namespace DeviceDriver {

/// Controls of dialogs are named by their numbers.
template <typename Control>
Control* withObjectName(int identifier, Control* control) {
    control->setObjectName(QString::number(identifier));
    return control;
}

} // namespace DeviceDriver
