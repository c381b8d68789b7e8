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

/// Returns the settings for a camera whose driver plays the script of the fake camera with this name.
inline Ostrel::Camera::Settings fakeCameraSettings(const QString& name,
                                                   const QString& driver = "fake_camera") {
    Ostrel::Camera::Settings settings;
    settings.Name = name;
    settings.DriverModule = driver + ".dll";
    settings.DriverModel = name;
    return settings;
}

/// Collects the first 32-bit word of each image it receives.
class FrameNotes : public Ostrel::NotifyCameraFrame {
public:
    /// Called for each frame, on the acquisition thread.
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

    /// Waits until there are at least `count` images, and returns the words of all images so far.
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
