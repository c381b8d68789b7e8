#pragma once

#include "application/engine/cameras/camera_frame.h"
#include "application/engine/cameras/recorded_camera.h"
#include "application/engine/hosting/data_conversion_sequence.h"

#include <deque>
#include <functional>
#include <memory>

namespace Ostrel {

/// Prepares one camera's frames for the files of a recording. There is no lock.
///
/// Most formats get pictures: frames are decoded and, if the user has chosen that, converted. The native
/// format gets the frames as they came from the camera. If the camera has a compression filter, they are
/// compressed by a filter of the recording's own, see `RecordedCamera::openCompressor`.
///
/// In formats whose files hold images of a single size and pixel format, other images are skipped.
class RecordedStream {
public:
    /// Describes what a format needs.
    struct Format {
        QString name;
        /// The format stores frames as they arrived, with their conversion next to them. It also gets preroll
        /// frames.
        bool isNative = false;
        /// False if the format only stores the times of the frames.
        bool takesPictures = false;
        /// True if the camera's conversion is applied to the frames. Otherwise, they are only decoded.
        bool appliesConversion = false;
        /// True if one file contains all frames of a camera, and they must have the same size and pixel
        /// format.
        bool holdsOneSize = false;
    };
    struct Output {
        /// Returns false if the format rejects the image.
        std::function<bool(const Common::FrameHandle& image)> write;
        std::function<void(bool isOmitted)> notifyOmitted;
    };

    /// Throws if the camera's images can't be converted. This must be checked before the recording, because
    /// the first image that fails would end it in all formats. Waits for the files that the conversion needs.
    static void tryConversion(CameraKey key, const Lumetra::ExportFilter::CameraData& camera,
                              const Format& format);

    /// If `compressor` is null, images aren't compressed.
    RecordedStream(CameraKey key, const Lumetra::ExportFilter::CameraData& camera,
                   Common::Timestamp recordingStart, std::unique_ptr<CompressionFilter> compressor,
                   const Format& format, Output output);
    ~RecordedStream();

    /// Processes a frame and writes the resulting image, if there is one. Returns false if the format rejects
    /// the image. Throws if the frame can't be converted.
    bool write(const CameraFrame::Handle& frame);

private:
    using ConversionSequence = Bastra::DataConversionWrapper::Sequence;

    bool writeImage(Common::FrameHandle image);
    bool fits(const Common::DataTypeHandle& type);

    const QString m_name;
    const Format m_format;
    const Output m_output;
    /// `m_decoding` gets every frame, because H.264 frames depend on earlier ones.
    std::unique_ptr<ConversionSequence> m_decoding, m_conversion;
    const std::unique_ptr<CompressionFilter> m_compressor;
    /// The data type for which the compressor was opened, or that of the first image.
    Common::DataTypeHandle m_dataType;
    bool m_isOmitted = false;
    /// Frames whose pictures haven't come out of the decoder yet. A camera may send its pictures in a
    /// different order than they are shown, so a picture can come out with a later frame. It then belongs to
    /// the recording that contains this later frame.
    std::deque<CameraFrame::Handle> m_waiting;
};

} // namespace Ostrel
