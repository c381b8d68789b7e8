#include <gmock/gmock.h>

#include <QTemporaryDir>

/// Runs the tests in a temporary home folder. Each test creates its own application object, with a screen or
/// without.
int main(int argc, char** argv) {
    const QTemporaryDir home;
    qputenv("HOME", home.path().toLocal8Bit());
    for (const char* variable : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_DOCUMENTS_DIR"})
        qunsetenv(variable);
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
