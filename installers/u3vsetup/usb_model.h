#pragma once

#include <QString>

#include <optional>

/// What all cameras of a model have in common: the numbers of their maker and their kind.
struct UsbModel {
    std::uint16_t vendor = 0, product = 0;

    auto operator<=>(const UsbModel&) const = default;

    /// "1209:0001", as `lsusb` has it.
    QString text() const { return fourDigits(vendor) + ':' + fourDigits(product); }
    static std::optional<UsbModel> fromText(const QString& text);

    static QString fourDigits(std::uint16_t number) { return QString("%1").arg(number, 4, 16, QChar('0')); }
};
