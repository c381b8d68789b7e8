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
/// In formats whose files hold images of a single size and pixel format, other images are left out.
class RecordedStream {
public:
    /// What a format wants.
    struct Format {
        QString name;
        /// The frames as they came, with the conversion beside them, and those that only serve to show the
        /// next one, too.
        bool isNative = false;
        /// Else it lists their times.
        bool takesPictures = false;
        /// The frames as the camera's conversion makes them, else only decoded.
        bool appliesConversion = false;
        /// A file holds all frames of a camera, and they must be alike.
        bool holdsOneSize = false;
    };
    struct Output {
        /// False when the format refuses the image.
        std::function<bool(const Common::FrameHandle& image)> write;
        std::function<void(bool isOmitted)> notifyOmitted;
    };

    /// Raises what the conversion can't do with the camera's images: the first one that fails ends the
    /// recording, in all formats. Waits for the files that the conversion needs.
    static void tryConversion(CameraKey key, const Lumetra::ExportFilter::CameraData& camera,
                              const Format& format);

    /// Without a compressor the images stay plain.
    RecordedStream(CameraKey key, const Lumetra::ExportFilter::CameraData& camera,
                   Common::Timestamp recordingStart, std::unique_ptr<CompressionFilter> compressor,
                   const Format& format, Output output);
    ~RecordedStream();

    /// Writes what comes of the frame: mostly one image. False when that is refused; raises when it can't be
    /// converted.
    bool write(const CameraFrame::Handle& frame);

private:
    using ConversionSequence = Bastra::DataConversionWrapper::Sequence;

    bool writeImage(Common::FrameHandle image);
    bool fits(const Common::DataTypeHandle& type);

    const QString m_name;
    const Format m_format;
    const Output m_output;
    /// Sees every frame, for H.264 pictures need those before them.
    std::unique_ptr<ConversionSequence> m_decoding, m_conversion;
    const std::unique_ptr<CompressionFilter> m_compressor;
    /// That of the compressor, else of the first image.
    Common::DataTypeHandle m_dataType;
    bool m_isOmitted = false;
    /// A camera may send its pictures in another order than they are to be shown in: each then comes out of
    /// the decoder with a later frame, and belongs to the recording that has that one.
    std::deque<CameraFrame::Handle> m_waiting;
};

} // namespace Ostrel
