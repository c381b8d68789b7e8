#pragma once

#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/recording/file_sink.h"
#include "common/data/video_data_type.h"

#include <boost/make_shared.hpp>

#include <QDir>

#include <algorithm>
#include <vector>

/// Creates a recording in the native format without a camera.
struct NativeRecording {
    static constexpr Common::Timestamp start{133590447125000000};

    int width = 8;
    int height = 8;
    int framesPerSecond = 100;
    /// Number of frames for each camera. The cameras are called "Camera 1" and so on.
    std::vector<int> frameCounts;

    Common::Timestamp timeOf(int frame) const {
        return start + frame * Common::Timestamp::ticksPerSecond / framesPerSecond;
    }
    /// Writes the recording below `folder`, in the same subfolders as the program. Returns the path of the
    /// file.
    QString write(const QString& folder) const {
        const auto type =
            Common::VideoDataType::create(8, width, width, height, Common::VideoFormat::Monochrome);
        Ostrel::FileSink recorder({Ostrel::ExportFilterManager::nativeFormatName(), folder, 0, false, false},
                                  Ostrel::Operation::Record);
        Ostrel::CameraDescriptions cameras;
        for (std::size_t i = 0; i < frameCounts.size(); ++i) {
            cameras[i + 1].name = QString("Camera %1").arg(i + 1);
            cameras[i + 1].dataType = type;
        }
        const QDir written = recorder.start(cameras, start);
        const Common::BufferHandle picture = Common::Buffer::create(std::size_t(width) * std::size_t(height));
        for (int number = 0; number < *std::ranges::max_element(frameCounts); ++number) {
            const auto frame = Common::Frame::create(type, picture, timeOf(number), std::uint64_t(number));
            for (std::size_t i = 0; i < frameCounts.size(); ++i)
                if (number < frameCounts[i])
                    recorder.writeFrame(boost::make_shared<Ostrel::CameraFrame>(
                        Ostrel::CameraFrame::Live, frame, Ostrel::CameraKey(i + 1)));
        }
        recorder.stop();
        return written.entryInfoList(QDir::Files).value(0).filePath();
    }
};
