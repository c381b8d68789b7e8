/*
 * Shows a start-up picture with a white box of text at the bottom. One timer runs from
 * construction, the other from the latest message. `showStep` and `finishSplash` wait only for
 * what remains of the minimum times, so work done in between counts towards them.
 */
#include "application/shell/splash_screen.h"

#include "application/widgets/process_events_for.h"

#include <QCoreApplication>
#include <QDate>
#include <QIcon>
#include <QPainter>

namespace Ostrel {

SplashScreen::SplashScreen()
    // QIcon takes the resolution of the screen into account.
    : QSplashScreen(QIcon(":/images/graphics/splash.png").pixmap(560, 340), Qt::WindowStaysOnTopHint),
      m_lines{QString("%1 © %2 %3 All rights reserved.")
                  .arg(QCoreApplication::applicationName())
                  .arg(QDate::currentDate().year())
                  .arg(QCoreApplication::organizationName())} {
    m_shown.start();
}

void SplashScreen::showStep(const QString& message, int minimumSeconds) {
    // This still uses the previous message's duration, so the members change only afterwards.
    // Before the first message, the timer is invalid and there is no wait.
    waitUntil(m_messageShown, m_messageSeconds);
    m_message = message;
    // Paint now, because the work that follows may not return to the event loop soon.
    repaint();
    m_messageSeconds = minimumSeconds;
    m_messageShown.start();
}

void SplashScreen::finishSplash() {
    constexpr int minimumSeconds = 3;
    waitUntil(m_shown, minimumSeconds);
    waitUntil(m_messageShown, m_messageSeconds);
    close();
}

void SplashScreen::waitUntil(const QElapsedTimer& timer, int seconds) {
    const qint64 remaining = timer.isValid() ? seconds * 1000 - timer.elapsed() : 0;
    if (remaining > 0)
        processEventsFor(int(remaining));
}

void SplashScreen::drawContents(QPainter* painter) {
    constexpr int radius = 22;
    painter->setFont(QFont("TimesNewRoman", 10, QFont::Normal));
    const QFontMetrics metrics = painter->fontMetrics();
    const int rowHeight = metrics.height();
    // One row for the message and one for each fixed line. With one fixed line and a row height of
    // 15, this is 2 * 17 + 8 = 42 pixels: 5 above the text, 2 between the rows and 5 below.
    const QSize box(width() - 12, (m_lines.size() + 1) * (rowHeight + 2) + 8);
    if (box.width() <= 0 || box.height() > height())
        return;
    const QRect area({5, height() - box.height() - 4}, box);
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(Qt::NoPen);
    painter->setBrush(Qt::white);
    painter->drawRoundedRect(area, radius, radius);

    painter->setPen(Qt::black);
    QRect row(area.x() + radius, area.y() + 5, area.width() - 2 * radius, rowHeight);
    for (const QString& line : QStringList(m_message) + m_lines) {
        painter->drawText(row, Qt::AlignCenter, metrics.elidedText(line, Qt::ElideRight, row.width()));
        row.translate(0, rowHeight + 2);
    }
}

} // namespace Ostrel
