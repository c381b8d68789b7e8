/*
 * Parses text such as "1209:0001". The pattern admits at most four hexadecimal digits per number,
 * so the conversions to 16 bits can't overflow.
 */
#include "installers/u3vsetup/usb_model.h"

#include <QRegularExpression>

std::optional<UsbModel> UsbModel::fromText(const QString& text) {
    static const QRegularExpression numbers("\\A([0-9A-Fa-f]{1,4}):([0-9A-Fa-f]{1,4})\\z");
    const QRegularExpressionMatch match = numbers.match(text);
    if (!match.hasMatch())
        return {};
    return UsbModel{match.captured(1).toUShort(nullptr, 16), match.captured(2).toUShort(nullptr, 16)};
}
