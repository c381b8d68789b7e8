#include "supplementary/devicedrivers/dshowcam/live_picture.h"

#include "supplementary/devicedrivers/common/problem.h"

#include <QPainter>

namespace DirectShow {

void LivePicture::start() try {
    m_problem.clear();
    const FrameFormat format{&pixelTypes[0], m_source.format().width, m_source.format().height};
    m_source.start();
    m_converter.emplace(m_source.pixels(), format);
    m_picture = QImage(int(format.width), int(format.height), QImage::Format_BGR888);
    m_picture.fill(Qt::black);
    m_notifier = std::make_unique<QSocketNotifier>(m_source.node().descriptor(), QSocketNotifier::Read);
    connect(m_notifier.get(), &QSocketNotifier::activated, this, &LivePicture::takePicture);
} catch (...) {
    m_problem = QString::fromStdString(DeviceDriver::currentProblem().text);
    update();
}

void LivePicture::stop() {
    m_notifier.reset();
    m_source.stop();
}

void LivePicture::takePicture() try {
    const auto picture = m_source.stream().next(std::chrono::steady_clock::now(), m_wakeUp);
    if (!picture)
        return;
    m_converter->convert(picture->bytes, picture->size, false, m_picture.bits(), m_picture.bytesPerLine());
    m_source.stream().giveBack(*picture);
    update();
} catch (...) {
    m_notifier->setEnabled(false);
    m_problem = QString::fromStdString(DeviceDriver::currentProblem().text);
    update();
}

void LivePicture::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    if (!m_problem.isEmpty()) {
        painter.setPen(Qt::white);
        painter.drawText(rect().adjusted(10, 10, -10, -10), Qt::AlignCenter | Qt::TextWordWrap, m_problem);
        return;
    }
    QRect area(QPoint(), m_picture.size().scaled(size(), Qt::KeepAspectRatio));
    area.moveCenter(rect().center());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(area, m_picture);
}

} // namespace DirectShow
