/*
 * A driver without hardware, whose camera delivers frames on a timer and can be made to throw from
 * a chosen function. `openDevice` restores the stored settings, lets `sdOpen` throw, and describes
 * the frame format to the host. The interface methods pass their exported name to `mayThrow`,
 * which compares it with the settings. Both ways to record a frame wait in `waitForFrame`, which
 * `stop` interrupts through a condition variable.
 */
#include "tests/supplementary/devicedrivers/common/sample_camera/sample_config.h"

#include "common/system/raise.h"
#include "interfaces/device_data_type.h"
#include "supplementary/devicedrivers/common/device.h"
#include "supplementary/devicedrivers/common/embedded_dialog.h"
#include "supplementary/devicedrivers/common/frame_producer.h"
#include "supplementary/devicedrivers/common/general_control.h"
#include "supplementary/devicedrivers/common/host_buffer_filler.h"

#include <chrono>
#include <condition_variable>
#include <cstring>

using namespace DeviceDriver;

namespace {

/// Implements all interfaces that a driver's camera can have.
class SampleCamera : public Device,
                     public HostBufferFiller,
                     public FrameProducer,
                     public EmbeddedDialog,
                     public GeneralControl {
public:
    using Device::Device;
    // Destructors are `noexcept` by default, and a throwing one would then terminate the process
    // instead of reporting the error.
    ~SampleCamera() noexcept(false) override { mayThrow("sdClose"); }

    // With the default settings, `throwing` is empty and matches none of the names passed here, so
    // nothing is thrown.
    void mayThrow(const std::string& function) const {
        if (function == m_config.throwing)
            throw Problem{function};
    }
    void describe(StreamingDeviceInfo& info) const {
        fillDeviceInfo(Common::VideoDataType::create(8, m_config.width, m_config.width, m_config.width,
                                                     Common::VideoFormat::Monochrome),
                       &info, nullptr, {}, nullptr, nullptr, true);
    }

    void getConfig(void* block) const override {
        mayThrow("sdGetConfig");
        // The block must have room for the whole `SampleConfig`, which includes the name of the
        // throwing function.
        std::memcpy(block, &m_config, sizeof m_config);
    }
    void setConfig(const void* block) override {
        // The settings are copied first, because they contain the name that `mayThrow` compares.
        std::memcpy(&m_config, block, sizeof m_config);
        mayThrow("sdSetConfig");
    }
    /// Halves the size of the frames.
    int showDialog(QWidget*, StreamingDeviceInfo& info) override {
        mayThrow("sdShowDialog");
        // Turns 64 into 32. `getConfig` copies the same member, so the new size also reaches the
        // stored settings.
        m_config.width /= 2;
        describe(info);
        return 1;
    }
    int showSceneSettingsDialog(QWidget*) override {
        mayThrow("sdShowSceneSettingsDialog");
        return 1;
    }
    int flags() const override {
        mayThrow("sdGetFlags");
        return 1;
    }
    QWidget* embedDialog(bool) override {
        mayThrow("sdEmbedDialog");
        return nullptr;
    }
    int generalControl(int request, const Arguments& arguments) override {
        mayThrow("sdGeneralControl");
        // Combines the first and the last value, so the result shows whether both ends of the
        // argument list arrived. Request 1 with a last argument of 0 gives 1.
        return request + static_cast<int>(arguments.back());
    }

    int bufferCount() const override {
        mayThrow("sdGetPingPongInfo");
        return 1;
    }
    void prepareRecord(void* const*, bool) override { mayThrow("sdPrepareRecord"); }
    std::optional<FilledBuffer> recordFrame(void* const* buffers, bool) override {
        mayThrow("sdRecordFrame");
        if (!waitForFrame())
            return {};
        // A pixel takes one byte, so a width of 64 fills 4096 bytes. Index 0 is the only valid
        // one, as `bufferCount` returns 1.
        std::memset(buffers[0], 1, m_config.width * m_config.width);
        return FilledBuffer{0};
    }

    void prepareRecord(const Common::DataTypeHandle& dataType, bool) override {
        mayThrow("sdPrepareRecordEx");
        // `recordFrame(bool)` creates its frames from this type, so this method must have run
        // before.
        m_dataType = dataType;
    }
    Common::FrameHandle recordFrame(bool) override {
        mayThrow("sdRecordFrameEx");
        if (!waitForFrame())
            return {};
        return Common::Frame::create(m_dataType, Common::Buffer::create(m_dataType->getSize(true)),
                                     Common::Timestamp::now(), 0);
    }
    void stop() override {
        // With the lock, the notification can't fall between the waiting thread's check of
        // `isStopped` and its sleep, provided that the flag was set before this call.
        const std::lock_guard lock(m_mutex);
        // Comes before `mayThrow`, so that the waiting thread is woken even if this function is
        // the one that throws.
        m_stopped.notify_all();
        mayThrow("sdNotify");
    }
    void endRecord() override { mayThrow("sdEndRecord"); }

private:
    bool waitForFrame() {
        std::unique_lock lock(m_mutex);
        // `wait_for` returns the value of the condition: true after a stop, false once the period
        // has passed. Inverted, true means that a frame is due.
        return !m_stopped.wait_for(lock, std::chrono::milliseconds(m_config.period),
                                   [this] { return isStopped().load(); });
    }

    SampleConfig m_config;
    Common::DataTypeHandle m_dataType;
    std::mutex m_mutex;
    std::condition_variable m_stopped;
};

} // namespace

const char* const DeviceDriver::label = "Sample camera";

std::unique_ptr<Device> DeviceDriver::openDevice(const Host& host, const OpenParameters& parameters) {
    auto camera = std::make_unique<SampleCamera>(host);
    // Behave as if the user had canceled the setup of a new camera.
    if (!parameters.config)
        return {};
    // Must precede `mayThrow`, which would otherwise see empty settings. If "sdOpen" is thrown,
    // the destructor finds no match for "sdClose", so no second exception arises while the camera
    // is destroyed.
    camera->restoreConfig(parameters.config);
    camera->mayThrow("sdOpen");
    camera->describe(parameters.info);
    return camera;
}
