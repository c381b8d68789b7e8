#pragma once

#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/genapi/node_map.h"

#include <QObject>

#include <chrono>
#include <cstdint>
#include <memory>

class GenicamStream;

/// One connected camera. `nodeMap` has its features, and `stream` delivers its pictures. Functions that send
/// requests to the camera throw the exceptions in genapi/exceptions.h, so that the user can be told why a
/// request was rejected. `width`, `height` and `pixelFormat` return 0 if the camera has no such feature.
class GenicamCamera : public QObject {
    Q_OBJECT

public:
    ~GenicamCamera() override;

    virtual std::int64_t width() const;
    virtual std::int64_t height() const;
    /// As the pixel format naming convention numbers it.
    virtual std::int64_t pixelFormat() const;

    /// Null until the camera's description is loaded.
    virtual GenApi::NodeMap* nodeMap() const = 0;
    virtual std::shared_ptr<GenicamStream> stream() const = 0;
    /// Ends what waits for the camera.
    virtual bool releaseDevice(bool abort) = 0;

    // Its acquisition. Both raise what hinders the camera. False: it doesn't answer.

    /// Into buffers of the host.
    virtual bool prepareRecord(void** hostBuffers, int count, int frameSize) = 0;
    /// Into frames that are handed over.
    virtual bool prepareRecordEx(const Common::DataTypeHandle& dataType) = 0;
    /// Whatever the camera says to that.
    virtual void stopAcquisition() = 0;
    /// Lets go of the camera, which others may still hold.
    virtual void disconnect() { stopAcquisition(); }

    virtual bool isGrabbing() const { return false; }
    virtual bool isReadOnly() const { return false; }
    virtual bool supportsMulticast() const { return false; }

    // Its features

    /// False, and nothing is done: the default user set is never overwritten.
    virtual bool executeCommand(const GenApi::CCommandPtr& node) const;
    bool isCommandDone(const GenApi::CCommandPtr& node) const;
    std::int64_t getIntegerValue(const GenApi::CIntegerPtr& node) const;
    std::int64_t getEnumerationIntValue(const GenApi::CEnumerationPtr& node) const;
    void setEnumerationIntValue(const GenApi::CEnumerationPtr& node, std::int64_t value) const;

protected:
    // While the camera sends, its feature "TLParamsLocked" keeps the others as they are

    void setTLParamsLocked(bool isLocked) const;
    bool areTLParamsLocked() const;
    /// Makes the camera stop, which may take it so long, and unlocks its features, whatever it says to that.
    void endSending(std::chrono::milliseconds timeout = {}) const;
    /// In some modes a camera stops by itself.
    void warnIfNotContinuous() const;
};
