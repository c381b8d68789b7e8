#pragma once

#include "application/engine/hosting/camera_services.h"

#include <string>
#include <vector>

/// Simulates the program's cameras, and collects the calls from the hosts of modules.
struct FakeCameraServices : Ostrel::CameraServices {
    std::vector<std::string> calls;
    bool hasMemory = true;

    void updateDriverSettings(Ostrel::CameraKey camera) override { note("update", camera); }
    void recreateEmbeddedDialog(Ostrel::CameraKey camera) override { note("recreate", camera); }
    std::shared_ptr<void> suspendAcquisition(Ostrel::CameraKey camera) override {
        note("hold", camera);
        return {nullptr, [this, camera](void*) { note("release", camera); }};
    }
    bool checkMemoryLimit() override { return hasMemory; }

    /// Installs a new object, which exists until the next one is installed.
    static FakeCameraServices& installNew() {
        auto services = std::make_unique<FakeCameraServices>();
        FakeCameraServices& installed = *services;
        install(std::move(services));
        return installed;
    }

private:
    void note(const char* call, Ostrel::CameraKey camera) {
        calls.push_back(call + (' ' + std::to_string(camera)));
    }
};
