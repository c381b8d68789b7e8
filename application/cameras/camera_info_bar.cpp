#include "application/cameras/camera_info_bar.h"

#include "common/common_qt/qt_helper.h"

#include <QApplication>
#include <QPainter>

namespace Ostrel {

CameraInfoBar::CameraInfoBar() {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    setContextMenuPolicy(Qt::PreventContextMenu);
}

void CameraInfoBar::setName(const QString& name) {
    m_name = name;
    update();
}

void CameraInfoBar::setIcon(const QString& icon) {
    m_icon = icon;
    update();
}

void CameraInfoBar::setSelected(bool selected) {
    m_isSelected = selected;
    update();
}

void CameraInfoBar::paintEvent(QPaintEvent*) {
    constexpr int margin = 2;
    QPainter painter(this);
    QLinearGradient gradient(0, 0, 1, 1);
    gradient.setCoordinateMode(QGradient::ObjectBoundingMode);
    gradient.setColorAt(0, m_isSelected ? Qt::blue : Qt::darkGray);
    gradient.setColorAt(1, Qt::white);
    painter.setBrush(gradient);
    painter.drawRect(rect());

    int x = margin;
    const int iconSize = int(height() * 0.9);
    if (!m_icon.isEmpty()) {
        const QPixmap pixmap = CommonQt::pixmapFromIconFile(m_icon, iconSize);
        // The icons are designed for a light background.
        painter.setPen(Qt::NoPen);
        painter.setBrush(Qt::white);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.drawEllipse(x, (height() - iconSize) / 2, iconSize, iconSize);
        painter.drawPixmap(x, (height() - iconSize) / 2, pixmap);
        x += iconSize + margin;
    }
    const QFont font(QApplication::font().family(), 11, QFont::Bold);
    painter.setFont(font);
    painter.setPen(Qt::white);
    painter.drawText(x, int(0.05 * height() + 3 * iconSize / 4),
                     QFontMetrics(font).elidedText(m_name, Qt::ElideRight, width() - x - margin));
}

} // namespace Ostrel
