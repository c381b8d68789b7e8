/*
 * The fixture plays the host application for the exported C functions. It passes its own address
 * to sdOpen as the host handle, and the static callback casts the handle back to answer requests
 * from the fixture's state. Format changes arrive through the same callback and end up in `info`,
 * from which `arm` derives the data type. A test opens the driver, arms it, takes frames and stops
 * it; closing also happens in the destructor.
 */
#pragma once

#include "common/system/text.h"
#include "interfaces/device_data_type.h"
#include "interfaces/device_driver.h"

#include <gmock/gmock.h>

#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// The functions that the module exports.
extern "C" {
void* sdOpen(DeviceDriver::HostHandle, int, StreamingDeviceInfo*, const void*, void*,
             DeviceDriver::HostCallback, int*, const char16_t*, char16_t*, char16_t*, char16_t*);
int sdClose(void*);
int sdGetConfig(void*, void*);
int sdSetConfig(void*, const void*);
int sdPrepareRecord(void*, void**, void*, int, int);
int sdPrepareRecordEx(void*, Common::DataTypeHandle, int, int);
int sdRecordFrame(void*, void**, int*, void*, std::uint64_t*, int);
int sdRecordFrameEx(void*, Common::FrameHandle*, int*, int);
int sdEndRecord(void*);
int sdNotify(void*, int, DeviceDriver::Argument, DeviceDriver::Argument, DeviceDriver::Argument,
             DeviceDriver::Argument, DeviceDriver::Argument, DeviceDriver::Argument, DeviceDriver::Argument,
             DeviceDriver::Argument);
int sdGeneralControl(void*, int, DeviceDriver::Argument, DeviceDriver::Argument, DeviceDriver::Argument,
                     DeviceDriver::Argument, DeviceDriver::Argument, DeviceDriver::Argument,
                     DeviceDriver::Argument, DeviceDriver::Argument);
void* sdEmbedDialog(void*, int);
void qvGetErrorString(void*, char16_t*);
}

/// A host with one camera at a time, for a driver whose settings are a `Config`.
template <typename Config>
class DriverHost : public testing::Test {
protected:
    // A second call of close() finds a null pointer and does nothing, so a derived fixture can
    // close the driver in its own destructor, while its members still exist.
    ~DriverHost() override { close(); }

    void open(const Config& config) { openBlock(&config); }
    // Without a block, openBlock passes 1 instead of 0 as the second argument of sdOpen.
    void openNew() { openBlock(nullptr); }
    void close() {
        if (driver)
            sdClose(std::exchange(driver, nullptr));
    }
    Config config() const {
        Config block;
        sdGetConfig(driver, &block);
        return block;
    }

    // A call after a reported format change asks for the new format, because the callback has
    // updated `info` by then.
    bool arm() { return sdPrepareRecordEx(driver, dataTypeFromInfo(info), 0, 0); }
    // The driver's return code is dropped. Tests use the handle as a condition instead: it stays
    // empty if no frame was delivered.
    Common::FrameHandle nextFrame() const {
        Common::FrameHandle frame;
        int hasTimestamp = 0;
        sdRecordFrameEx(driver, &frame, &hasTimestamp, 0);
        return frame;
    }
    // This ends a wait for a frame in another thread, but not the recording; tests call
    // sdEndRecord for that.
    void stop() const { sdNotify(driver, DeviceDriver::Stop, 0, 0, 0, 0, 0, 0, 0, 0); }
    std::string error() const {
        char16_t text[256];
        qvGetErrorString(driver, text);
        return Common::toUtf8(text);
    }

    void* driver = nullptr;
    StreamingDeviceInfo info{};
    /// Each message consists of the title, a space and the text.
    std::vector<std::string> messages;
    /// Called when the driver reports a change. The argument is true if the driver requests a new settings
    /// page.
    std::function<void(bool)> onChange = [](bool) {};
    bool isLegacyHost = false;

private:
    void openBlock(const void* config) {
        texts = {};
        driver = sdOpen(reinterpret_cast<DeviceDriver::HostHandle>(this), !config, &info, config, nullptr,
                        handleRequest, nullptr, u"GigE Vision", nullptr, texts[0].data(), texts[1].data());
    }

    static int handleRequest(int code, DeviceDriver::HostHandle handle, int, int, int, std::int64_t flag,
                             void* p1, void* p2, void* p3, int) {
        // openBlock converts a DriverHost pointer, so the cast must name the same type and not
        // that of a derived fixture.
        auto& test = *reinterpret_cast<DriverHost*>(handle);
        switch (code) {
        case DeviceDriver::CameraName:
            Common::toWide("Left", static_cast<char16_t*>(p1), 256);
            return 1;
        case DeviceDriver::CurrentTime:
            *static_cast<std::uint64_t*>(p1) = std::uint64_t(Common::Timestamp::now().ticks());
            return 1;
        case DeviceDriver::ProgramFolder:
            Common::toWide("/program", static_cast<char16_t*>(p1), 256);
            return 1;
        case DeviceDriver::ShowMessage:
            test.messages.push_back(Common::toUtf8(static_cast<const char16_t*>(p2)) + ' ' +
                                    Common::toUtf8(static_cast<const char16_t*>(p3)));
            return 1;
        case DeviceDriver::ConfigurationChanged:
            // The format is stored before the handler runs, so that a handler can call arm() at
            // once.
            copyFormat(*static_cast<const StreamingDeviceInfo*>(p2), test.info);
            test.onChange(flag == 1);
            return 1;
        case DeviceDriver::NeedsNoConversionEntries:
            return !test.isLegacyHost;
        default:
            return 1;
        }
    }

protected:
    /// The settings of the older conversion modules.
    std::array<std::array<char16_t, DeviceDriver::textBufferSize / 2>, 2> texts{};
};
