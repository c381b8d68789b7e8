#pragma once

#include <QProxyStyle>

namespace Ostrel {

/// Uses the icons of the program's theme in Qt's own dialogs, message boxes and buttons, and makes the titles
/// of group boxes wide enough for their text.
class ThemeStyle : public QProxyStyle {
    Q_OBJECT

public:
    ThemeStyle();

    QIcon standardIcon(StandardPixmap icon, const QStyleOption* option, const QWidget* widget) const override;
    QPixmap standardPixmap(StandardPixmap icon, const QStyleOption* option,
                           const QWidget* widget) const override;
    QRect subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                         const QWidget* widget) const override;
};

} // namespace Ostrel
