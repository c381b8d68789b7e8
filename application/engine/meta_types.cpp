/*
 * Makes the engine's types known to Qt's meta-object system under fixed names. Qt needs this to
 * copy signal arguments into events when sender and receiver live in different threads. The
 * registrations don't depend on each other, but must precede the first queued use of a type.
 */
#include "application/engine/meta_types.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera.h"
#include "application/engine/cameras/camera_frame.h"
#include "application/engine/cameras/camera_group.h"
#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/engine/recording_info.h"
#include "application/engine/settings.h"

namespace Ostrel {

void registerMetaTypes() {
    // Qt looks up argument types by their spelling. These names suit code inside the namespace,
    // whereas the macro in `operation.h` declares `Ostrel::Operation`.
    qRegisterMetaType<Application::Status>("Application::Status");
    qRegisterMetaType<Operation>("Operation");
    qRegisterMetaType<CameraKey>("CameraKey");
    qRegisterMetaType<CameraHandle>("CameraHandle");
    qRegisterMetaType<Camera::Status>("Camera::Status");
    qRegisterMetaType<CameraState>("CameraState");
    qRegisterMetaType<CameraGroup::Handle>("CameraGroup::Handle");
    qRegisterMetaType<CameraFrame::Handle>("CameraFrame::Handle");
    qRegisterMetaType<RecordingKey>("RecordingKey");
    qRegisterMetaType<RecordingKeySet>("RecordingKeySet");
    qRegisterMetaType<ExportFilterWrapper::Handle>("ExportFilterWrapper::Handle");
    qRegisterMetaType<Common::FrameHandle>("Common::FrameHandle");
    qRegisterMetaType<Common::Timestamp>("Common::Timestamp");
    qRegisterMetaType<Common::Conversion::Sequence>("Common::Conversion::Sequence");
    qRegisterMetaType<FileSink::Settings>("FileSink::Settings");
    // Allows a `QVariant` with this type to be written to and read from a `QDataStream`, which
    // `QSettings` uses for custom types.
    qRegisterMetaTypeStreamOperators<FileSink::Settings>("FileSink::Settings");
}

} // namespace Ostrel
