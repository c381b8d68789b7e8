#pragma once

#include "application/engine/hosting/module_library.h"
#include "tests/modules/fake_camera.h"
#include "tests/modules/fake_codec.h"

#include <QCoreApplication>

#include <stdexcept>

/// What a test's own module exports for tests, found beside the test program.
template <typename Function>
Function fromTestModule(const QString& path, const char* name) {
    Ostrel::ModuleLibrary library;
    if (!library.load(QCoreApplication::applicationDirPath() + '/' + path))
        throw std::runtime_error(library.errorString().toStdString());
    return library.resolve<Function>(name);
}

/// The camera that the driver opens under this device identifier.
inline FakeCamera& fakeCamera(const std::string& identifier, const QString& driver = "fake_camera") {
    return fromTestModule<GetFakeCamera>("DeviceDrivers/" + driver + ".so", "fakeCamera")(identifier);
}

inline FakeCodec& fakeCodec() {
    return fromTestModule<GetFakeCodec>("CompressionFilters/fake_codec.so", "fakeCodec")();
}
