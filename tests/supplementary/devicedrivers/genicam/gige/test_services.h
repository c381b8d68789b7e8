#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"

#include <QStringList>

#include <atomic>
#include <mutex>
#include <utility>

/// Stands in for the driver, and stores all messages.
class TestServices : public CameraServices {
public:
    void logToHost(Severity, const QString& title, const QString& text) override {
        const std::lock_guard lock(m_mutex);
        m_messages.append(title + '|' + text);
    }
    void logVerbose(const QString& text) override { logToHost(Warning, "verbose", text); }
    const GenicamSettings& settings() const override { return m_settings; }
    std::uint64_t hostTime() override { return 1; }
    bool hasMemoryForFrames() override { return true; }
    bool isDriverOpenFinished() const override { return true; }
    int streamingDeviceId() const override { return 0; }
    GenicamConfigBlock& config() override { return m_config; }
    bool notifyConfigChanged(bool) override {
        ++reports;
        return true;
    }
    GenICamOptionsWidget* optionsWidget() const override { return page; }

    /// Returns the messages since the last call.
    QStringList takeMessages() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_messages, {});
    }
    void beVerbose() { m_settings.verboseLogging = true; }

    int reports = 0;
    GenICamOptionsWidget* page = nullptr;

private:
    GenicamSettings m_settings;
    GenicamConfigBlock m_config;
    std::mutex m_mutex;
    QStringList m_messages;
};
