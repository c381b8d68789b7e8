#pragma once

#include <QObject>
#include <QString>

namespace DeviceDriver {

/// Controls of dialogs are named by their numbers.
template <typename Control>
Control* named(int identifier, Control* control) {
    control->setObjectName(QString::number(identifier));
    return control;
}

} // namespace DeviceDriver
