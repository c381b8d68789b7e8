#pragma once

#include "application/engine/cameras/acquire.h"
#include "application/engine/cameras/camera_settings.h"
#include "tests/modules/fake_modules.h"

#include <boost/make_shared.hpp>

#include <condition_variable>
#include <cstring>
#include <functional>
#include <mutex>
#include <vector>

/// Settings of a camera whose driver plays the script of the fake camera of this name.
inline Ostrel::Camera::Settings fakeCameraSettings(const QString& name,
                                                   const QString& driver = "fake_camera") {
    Ostrel::Camera::Settings settings;
    settings.Name = name;
    settings.DriverModule = driver + ".dll";
    settings.DriverModel = name;
    return settings;
}

/// Notes the first word of each image it receives.
class FrameNotes : public Ostrel::NotifyCameraFrame {
public:
    /// Runs in each delivery, on the acquisition thread.
    std::function<void()> during;

    bool notifyFrame(Ostrel::CameraFrame::Handle frame) override {
        std::uint32_t word;
        std::memcpy(&word, frame->frame()->getBuffer()->getData(), sizeof word);
        {
            const std::lock_guard lock(m_mutex);
            m_words.push_back(word);
        }
        m_changed.notify_all();
        if (during)
            during();
        return true;
    }

    /// All so far, once there are that many.
    std::vector<std::uint32_t> waitForFrames(std::size_t count) {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [&] { return m_words.size() >= count; });
        return m_words;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::uint32_t> m_words;
};
