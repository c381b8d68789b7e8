#pragma once

#include "application/engine/hosting/camera_services.h"

#include <string>
#include <vector>

/// Cameras that exist by name only: notes what the hosts of modules ask of them.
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

    /// In place until the next one is installed.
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
