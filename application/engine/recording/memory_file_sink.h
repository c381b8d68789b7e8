#pragma once

#include "application/engine/recording/record.h"

#include <map>
#include <vector>

namespace Ostrel {

/// Reads the frames that a `Record` keeps in memory, as if they were a recording on a drive. Owned by the
/// `RecordingsManager`. Only the main thread changes the streams and markers.
class MemoryFileSink : public FileSink {
    Q_OBJECT

public:
    explicit MemoryFileSink(const boost::shared_ptr<Record>& store);
    ~MemoryFileSink() override;

    bool supportsReview() override;
    bool openForReading(const QString& path) override;
    bool closeReading() override;
    bool frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* frameNumber,
                           Common::Timestamp* frameTime) override;
    bool frameTime(int stream, std::uint64_t frameNumber, Common::Timestamp* time) override;
    Common::FrameHandle readFrame(int stream, std::uint64_t frameNumber) override;
    Lumetra::ExportFilter::CameraDataList cameraData() override;
    bool updateCameraData(const Lumetra::ExportFilter::CameraDataHandle& stream) override;

    bool supportsEventMarkers() override;
    bool addEventMarker(std::uint64_t time, const QString& text) override;
    bool removeEventMarker(std::uint64_t time) override;
    bool removeEventMarkerNamed(const QString& text) override;
    bool eventMarkers(Lumetra::ExportFilter::EventMarkers& markers) override;

private:
    /// Returns 0 if there is no such stream.
    CameraKey cameraOf(int stream) const;

    const boost::shared_ptr<Record> m_store;
    bool m_reading = false;
    /// The cameras that have frames. The number of a stream is an index into this list.
    std::vector<CameraKey> m_streams;
    Lumetra::ExportFilter::EventMarkers m_markers;
};

} // namespace Ostrel
