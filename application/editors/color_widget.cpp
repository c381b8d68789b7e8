#include "application/editors/color_widget.h"

#include <QColorDialog>
#include <QPainter>
#include <QPointer>

namespace Ostrel {

namespace {

/// A button filled with a color. Its text isn't drawn: it describes the color to users who can't see it.
class ColorButton : public QPushButton {
public:
    QColor color;

    QSize sizeHint() const override { return {50, QPushButton::sizeHint().height()}; }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), color);
        painter.setPen(QPen(Qt::black, 4, Qt::SolidLine, Qt::SquareCap, Qt::BevelJoin));
        painter.drawRect(1, 1, width() - 2, height() - 2);
    }
};

} // namespace

ColorWidget::ColorWidget(const Common::Setting::ColorType::MetaData& description, const Common::Color& value)
    : m_color(value), m_button(add(new ColorButton)) {
    m_button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_button->setAutoDefault(false);
    connect(m_button, &QPushButton::clicked, this, [this] { choose(); });
    addReset([this, defaultValue = description.defaultValue] { change(defaultValue); });
    show(value);
}

void ColorWidget::choose() {
    // While the dialog is open, the conversion may change, and this widget may be deleted.
    const QPointer<QObject> alive(this);
    const QColor chosen = QColorDialog::getColor({m_color.red, m_color.green, m_color.blue}, window());
    if (alive && chosen.isValid())
        change(Common::Color(chosen.red(), chosen.green(), chosen.blue()));
}

void ColorWidget::change(const Common::Color& color) {
    show(color);
    if (std::exchange(m_color, color) != color)
        emit valueChanged(color);
}

void ColorWidget::show(const Common::Color& color) {
    const QString text = QString("Red:%1 Green:%2 Blue:%3").arg(color.red).arg(color.green).arg(color.blue);
    static_cast<ColorButton*>(m_button)->color = QColor(color.red, color.green, color.blue);
    m_button->setText(text);
    m_button->setToolTip(text + "\nClick to change");
}

} // namespace Ostrel
