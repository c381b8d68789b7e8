#pragma once

#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/genapi/node_map.h"

#include <QObject>

#include <chrono>
#include <cstdint>
#include <memory>

class GenicamStream;

/// One connected camera. `nodeMap` has its features, and `stream` delivers its pictures. Functions that send
/// requests to the camera throw the exceptions in genapi/exceptions.h, so that the user can see why a request
/// was rejected. `width`, `height` and `pixelFormat` return 0 if the camera has no such feature.
class GenicamCamera : public QObject {
    Q_OBJECT

public:
    ~GenicamCamera() override;

    virtual std::int64_t width() const;
    virtual std::int64_t height() const;
    /// Returns a number from the GenICam Pixel Format Naming Convention (PFNC).
    virtual std::int64_t pixelFormat() const;

    /// Null until the camera's description is loaded.
    virtual GenApi::NodeMap* nodeMap() const = 0;
    virtual std::shared_ptr<GenicamStream> stream() const = 0;
    /// If `abort` is true, other threads stop waiting for the camera.
    virtual bool releaseDevice(bool abort) = 0;

    // Acquisition. Both `prepareRecord` functions return false if the camera is disconnected, and throw if it
    // can't start for another reason.

    /// Starts the acquisition into buffers of the host.
    virtual bool prepareRecord(void** hostBuffers, int count, int frameSize) = 0;
    /// Starts the acquisition into new frames, which are handed over to the host.
    virtual bool prepareRecordEx(const Common::DataTypeHandle& dataType) = 0;
    /// Stops the acquisition, even if the camera reports an error.
    virtual void stopAcquisition() = 0;
    /// Releases the camera, even if other code still has a handle to this object.
    virtual void disconnect() { stopAcquisition(); }

    virtual bool isGrabbing() const { return false; }
    virtual bool isReadOnly() const { return false; }
    virtual bool supportsMulticast() const { return false; }

    // Features

    /// Returns false without executing the command if it would overwrite the default user set.
    virtual bool executeCommand(const GenApi::CCommandPtr& node) const;
    bool isCommandDone(const GenApi::CCommandPtr& node) const;
    std::int64_t getIntegerValue(const GenApi::CIntegerPtr& node) const;
    std::int64_t getEnumerationIntValue(const GenApi::CEnumerationPtr& node) const;
    void setEnumerationIntValue(const GenApi::CEnumerationPtr& node, std::int64_t value) const;

protected:
    // While the camera is sending, "TLParamsLocked" prevents changes to some of its other features

    void setTLParamsLocked(bool isLocked) const;
    bool areTLParamsLocked() const;
    /// Stops the camera and unlocks its features. Waits until the camera has stopped, but not longer than
    /// `timeout`. Errors of the camera are ignored.
    void endSending(std::chrono::milliseconds timeout = {}) const;
    /// Warns the user if the camera is in an acquisition mode in which it stops by itself.
    void warnIfNotContinuous() const;
};
