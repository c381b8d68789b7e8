#pragma once

#include "application/engine/hosting/module_library.h"
#include "tests/modules/fake_camera.h"
#include "tests/modules/fake_codec.h"

#include <QCoreApplication>

#include <stdexcept>

/// Returns a function that a test module exports for tests. The module is in a folder beside the test
/// program.
template <typename Function>
Function fromTestModule(const QString& path, const char* name) {
    Ostrel::ModuleLibrary library;
    if (!library.load(QCoreApplication::applicationDirPath() + '/' + path))
        throw std::runtime_error(library.errorString().toStdString());
    return library.resolve<Function>(name);
}

/// Returns the camera that the driver opens under this device identifier.
inline FakeCamera& fakeCamera(const std::string& identifier, const QString& driver = "fake_camera") {
    return fromTestModule<GetFakeCamera>("DeviceDrivers/" + driver + ".so", "fakeCamera")(identifier);
}

inline FakeCodec& fakeCodec() {
    return fromTestModule<GetFakeCodec>("CompressionFilters/fake_codec.so", "fakeCodec")();
}
