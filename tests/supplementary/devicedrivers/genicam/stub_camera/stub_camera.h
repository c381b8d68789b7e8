#pragma once

#include "supplementary/devicedrivers/genicam/genicam_stream.h"
#include "supplementary/devicedrivers/genicam/transport_manager.h"
#include "tests/supplementary/devicedrivers/genapi/memory_port.h"

#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>

/// A simulated camera for tests of the driver, which needs no transport. The first byte of each picture is
/// the picture's number.
struct StubDevice {
    enum Register : std::uint64_t {
        Width = 0x00,
        Height = 0x04,
        PixelFormat = 0x08,
        Exposure = 0x0C,
        UserSetSelector = 0x10,
        UserSetLoad = 0x14,
        UserSetSave = 0x18,
        TimestampLatch = 0x1C,
        /// Nanoseconds in 8 bytes. 0: the camera has no clock.
        Timestamp = 0x20,
    };

    explicit StubDevice(std::uint32_t width = 64, std::uint32_t height = 48,
                        std::uint32_t pixelFormat = 0x01080001);

    const std::shared_ptr<MemoryPort> port = std::make_shared<MemoryPort>(64);
    void plugOut() {
        isPluggedIn = false;
        ++disconnects;
    }
    void plugIn() { isPluggedIn = true; }

    std::atomic<bool> isPluggedIn = true;
    /// How often the camera was unplugged. Connections from before that have ended.
    std::atomic<int> disconnects = 0;
    std::atomic<bool> isSending = true;
    std::atomic<bool> rejectsConnections = false;
    std::atomic<int> connections = 0;
};

/// The cameras that a search finds.
struct StubNetwork {
    /// All cameras that exist. Tests may change this before they open a device.
    std::map<QString, std::shared_ptr<StubDevice>> devices;
    std::atomic<int> searches = 0;
    /// If this isn't 0, the cameras are USB3 Vision cameras.
    int maxTransferSize = 0;
};
extern StubNetwork stubNetwork;

class StubStream : public GenicamStream {
public:
    explicit StubStream(std::shared_ptr<StubDevice> device) : m_device(std::move(device)) {}

    bool start() override;
    bool stop() override { return true; }
    bool processPackets() override;
    bool startStreaming() override { return true; }
    bool stopStreaming() override;
    void abort() override { requestStop(); }

private:
    const std::shared_ptr<StubDevice> m_device;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_isEnding = false;
    std::uint8_t m_pictures = 0;
};

class StubCamera : public GenicamCamera {
public:
    explicit StubCamera(std::shared_ptr<StubDevice> device);
    ~StubCamera() override;

    GenApi::NodeMap* nodeMap() const override { return m_nodes.get(); }
    std::shared_ptr<GenicamStream> stream() const override { return m_stream; }
    bool releaseDevice(bool) override;
    const StubDevice& device() const { return *m_device; }

    bool prepareRecord(void** hostBuffers, int count, int frameSize) override;
    bool prepareRecordEx(const Common::DataTypeHandle& dataType) override;
    void stopAcquisition() override;

private:
    bool start();

    const std::shared_ptr<StubDevice> m_device;
    const std::unique_ptr<GenApi::NodeMap> m_nodes;
    const std::shared_ptr<StubStream> m_stream;
    std::unique_ptr<class GenicamGrabberThread> m_grabber;
};

class StubManager : public TransportManager {
public:
    explicit StubManager(CameraServices& services);
    ~StubManager() override;

    /// The manager that was created last.
    inline static StubManager* latest = nullptr;

    QStringList deviceList(QStringList* displayNames, const SearchOptions& options) override;
    Identity identity(const QString& identifier) override { return {{}, {}, identifier}; }
    GenicamCameraHandle reconnectCamera(const QString& identifier, const void* settings) override {
        return connectCamera(identifier, settings);
    }
    QString currentIdentifier(DeviceInformation*) const override { return wantedCamera(); }
    void forceIP(const QString&, const QString&, std::uint64_t) override {}
    void multicast(const QString&, const QString&) override {}
    void forceReconnection(const QString&) override {}
    void settingsDialogCreated(bool) override;
    bool isGigeVision() const override { return !isUsb3Vision(); }
    bool isUsb3Vision() const override { return stubNetwork.maxTransferSize != 0; }
    int cameraBufferSize() const override { return stubNetwork.maxTransferSize; }
    bool canStartStreaming() const override;
    void onStartReconnectThread(QString, bool) override { emit sigCameraDisconnected(); }

    /// How often the settings page has reported changed settings.
    int settingsChanges = 0;

private:
    GenicamCameraHandle makeCamera(const QString& identifier) override;
    GigeConfig* takeSettings(const void*) override { return nullptr; }

    std::atomic<int> m_disconnectsBefore = 0;
};
