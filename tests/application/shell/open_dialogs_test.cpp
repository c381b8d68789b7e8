#include "application/shell/open_dialogs.h"
#include "application/shell/splash_screen.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QElapsedTimer>
#include <QMessageBox>
#include <QPainter>

using namespace Ostrel;

namespace {

Qt::CursorShape cursor() {
    return QGuiApplication::overrideCursor() ? QGuiApplication::overrideCursor()->shape() : Qt::BlankCursor;
}

} // namespace

TEST(OpenDialogs, HideTheSplashScreenAndTheWaitCursor) {
    const OpenDialogs openDialogs;
    SplashScreen splash;
    splash.show();
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    {
        // A driver opens message boxes like this, without knowing the program's windows.
        QMessageBox first, second;
        first.show();
        second.show();
        EXPECT_FALSE(splash.isVisible());
        EXPECT_EQ(cursor(), Qt::ArrowCursor);
        first.close();
        EXPECT_FALSE(splash.isVisible());
    }
    EXPECT_TRUE(splash.isVisible());
    EXPECT_EQ(cursor(), Qt::WaitCursor);
    QGuiApplication::restoreOverrideCursor();

    QMessageBox box;
    box.show();
    EXPECT_EQ(cursor(), Qt::BlankCursor) << "Fields of dialogs have cursors of their own.";
}

TEST(SplashScreen, ShowsTheStartupStepInAWhiteBox) {
    SplashScreen splash;
    splash.show();
    const auto picture = [&](const QString& step) {
        splash.showStep(step, 0);
        return splash.grab().toImage();
    };
    const QImage empty = picture("");
    // The box starts 5 to 7 pixels from each side. The radius of its round ends is half its height.
    const int middle = empty.height() - 4 - 22;
    for (const auto& [x, isInside] :
         {std::pair(3, false), {7, true}, {empty.width() - 9, true}, {empty.width() - 5, false}})
        EXPECT_EQ(empty.pixelColor(x, middle) == QColor(Qt::white), isInside) << x;
    EXPECT_NE(picture("Initializing interface"), empty);

    // Text that doesn't fit ends in an ellipsis, 22 pixels before the edge of the box.
    const QImage full = picture(QString(1000, 'W'));
    for (int y = 0; y < full.height(); ++y)
        for (const int x : {26, full.width() - 29})
            ASSERT_EQ(full.pixel(x, y), empty.pixel(x, y)) << x << ", " << y;

    splash.resize(splash.width(), 20);
    splash.grab();
}

TEST(SplashScreen, StaysVisibleForAtLeastThreeSeconds) {
    QElapsedTimer timer;
    timer.start();
    SplashScreen splash;
    splash.show();
    splash.finishSplash();
    EXPECT_GE(timer.elapsed(), 2999);
    EXPECT_FALSE(splash.isVisible());
}
