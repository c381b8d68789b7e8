#pragma once

#include <QString>

#include <optional>

/// Identifies a camera model by its USB vendor and product numbers.
struct UsbModel {
    std::uint16_t vendor = 0, product = 0;

    auto operator<=>(const UsbModel&) const = default;

    /// Returns the numbers in the format of `lsusb`, such as "1209:0001".
    QString text() const { return fourDigits(vendor) + ':' + fourDigits(product); }
    static std::optional<UsbModel> fromText(const QString& text);

    static QString fourDigits(std::uint16_t number) { return QString("%1").arg(number, 4, 16, QChar('0')); }
};
