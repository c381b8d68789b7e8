/*
 * Stands in for a recording on disk: create() wraps a generated stream in a RecordingInfo whose
 * reader describes one camera, with frames supplied by the base class. Marker calls report success
 * without storing anything.
 */
#pragma once

#include "tests/application/engine/recording/recorded_frames.h"

#include "application/engine/recording_info.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>

/// A recording with one stream that can be opened without a file. Its event markers exist only in the
/// recordings manager.
struct PlayedRecording : RecordedFrames {
    explicit PlayedRecording(std::uint64_t count) : frameCount(count) {}

    const std::uint64_t frameCount;

    bool addEventMarker(std::uint64_t, const QString&) override { return true; }
    bool removeEventMarker(std::uint64_t) override { return true; }
    bool eventMarkers(Lumetra::ExportFilter::EventMarkers&) override { return true; }
    Lumetra::ExportFilter::CameraDataList cameraData() override {
        const auto stream = boost::make_shared<Lumetra::ExportFilter::CameraData>();
        stream->name = "Camera";
        stream->dataType = dataType();
        stream->frameCount = frameCount;
        stream->firstTime = firstTime;
        // The last frame has index frameCount - 1, so 100 frames end at timeOf(99). The count must
        // be at least 1, since 0 would wrap around to a huge index.
        stream->lastTime = timeOf(frameCount - 1);
        return boost::make_shared<Lumetra::ExportFilter::CameraDataList::element_type>(1, stream);
    }

    static boost::shared_ptr<Ostrel::RecordingInfo> create(const QString& name, std::uint64_t count) {
        const auto info = boost::make_shared<Ostrel::RecordingInfo>();
        info->name = name;
        // The running test program serves as the path because it is a file that exists.
        info->path = QCoreApplication::applicationFilePath();
        info->reader = boost::make_shared<PlayedRecording>(count);
        return info;
    }
};
