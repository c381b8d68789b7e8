#include <gmock/gmock.h>

#include <QApplication>

/// Widgets need an application object, but no screen.
int main(int argc, char** argv) {
    const QApplication application(argc, argv);
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
