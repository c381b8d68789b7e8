#include "supplementary/devicedrivers/dshowcam/live_picture.h"

#include "supplementary/devicedrivers/common/problem.h"

#include <QPainter>

namespace DirectShow {

void LivePicture::start() try {
    m_problem.clear();
    const FrameFormat format{&pixelTypes[0], m_source.format().width, m_source.format().height};
    m_source.start();
    m_reader.emplace(m_source.pixels(), format);
    m_converter.emplace(format);
    m_picture = QImage(int(format.width), int(format.height), QImage::Format_BGR888);
    m_picture.fill(Qt::black);
    m_notifier = std::make_unique<QSocketNotifier>(m_source.node().descriptor(), QSocketNotifier::Read);
    connect(m_notifier.get(), &QSocketNotifier::activated, this, &LivePicture::takePicture);
} catch (...) {
    m_problem = QString::fromStdString(DeviceDriver::problemFromException().text);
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
    // Don't show every picture, because large ones would keep the window busy.
    constexpr qint64 minInterval = 95;
    const bool isDue = !m_sinceLatest.isValid() || m_sinceLatest.elapsed() >= minInterval;
    const AVFrame* const read = isDue ? m_reader->read(picture->bytes, picture->size) : nullptr;
    if (read) {
        m_converter->convert(*read, false, m_picture.bits(), m_picture.bytesPerLine());
        m_sinceLatest.start();
        m_problem.clear();
        update();
    }
    m_source.stream().requeueBuffer(*picture);
} catch (...) {
    // Continue unless the device was disconnected.
    m_notifier->setEnabled(m_source.isConnected());
    m_problem = QString::fromStdString(DeviceDriver::problemFromException().text);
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
