#include "application/widgets/group_name_widget.h"

#include "common/common_qt/qt_helper.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>

namespace Ostrel {

namespace {

/// Shows a name. If it is too long for the pane, it ends with an ellipsis, and the tool tip shows all of it.
class NameLabel : public QLabel {
public:
    QSize minimumSizeHint() const override { return {0, 0}; }

protected:
    void paintEvent(QPaintEvent*) override {
        const QString shown = fontMetrics().elidedText(text(), Qt::ElideRight, width());
        setToolTip(shown == text() ? QString() : CommonQt::plainToolTip(text()));
        QPainter(this).drawText(rect(), Qt::AlignVCenter, shown);
    }
};

} // namespace

GroupNameWidget::GroupNameWidget(int height) : m_name(new NameLabel) {
    setContextMenuPolicy(Qt::PreventContextMenu);
    // A plain QWidget doesn't paint the background of its style sheet without this attribute.
    setAttribute(Qt::WA_StyledBackground);
    setStyleSheet("background-color: qlineargradient(x1:0, y1:0, x2:1, y2:0, stop:0 white, stop:1 darkGray)");

    auto* icon = new QLabel;
    icon->setStyleSheet("background-color: transparent");
    icon->setPixmap(CommonQt::pixmapFromIconFile(":/images/icons/cameras.ico", height - 2));

    QFont font(QApplication::font().family(), 14, QFont::Bold);
    font.setItalic(true);
    m_name->setFont(font);
    m_name->setTextFormat(Qt::PlainText);
    m_name->setStyleSheet("background-color: transparent");
    m_name->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);

    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(2, 2, 2, 2);
    layout->setSpacing(4);
    layout->addWidget(icon);
    layout->addWidget(m_name);
}

QString GroupNameWidget::text() const {
    return m_name->text();
}

void GroupNameWidget::setText(const QString& text) {
    m_name->setText(text);
}

} // namespace Ostrel
