/*
 * Paints a centered message on black and passes double clicks on as a signal of the viewer's
 * owner.
 */
#include "common/common_qt/default_viewer.h"

#include <QPainter>

namespace CommonQt {

VideoViewer::Impl::DefaultViewer::DefaultViewer(Impl& impl) : m_impl(impl) {
    setFont(QFont(font().family(), 12));
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    setFocusPolicy(impl.focusPolicy);
    // Qt then doesn't erase the widget before painting, so paintEvent has to fill all of it.
    setAttribute(Qt::WA_OpaquePaintEvent);
}

void VideoViewer::Impl::DefaultViewer::setMessage(const QString& text) {
    m_message = text;
    update();
}

void VideoViewer::Impl::DefaultViewer::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    painter.setPen(Qt::white);
    painter.drawText(rect(), Qt::AlignCenter | Qt::TextWordWrap, m_message);
}

void VideoViewer::Impl::DefaultViewer::mouseDoubleClickEvent(QMouseEvent* event) {
    emit m_impl.owner->sigMouseDoubleClick(event);
}

} // namespace CommonQt
