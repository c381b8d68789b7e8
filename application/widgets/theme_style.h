#pragma once

#include <QProxyStyle>

namespace Ostrel {

/// Gives Qt's own dialogs, message boxes and buttons the icons of the program's theme.
class ThemeStyle : public QProxyStyle {
    Q_OBJECT

public:
    ThemeStyle();

    QIcon standardIcon(StandardPixmap icon, const QStyleOption* option, const QWidget* widget) const override;
    QPixmap standardPixmap(StandardPixmap icon, const QStyleOption* option,
                           const QWidget* widget) const override;
};

} // namespace Ostrel
