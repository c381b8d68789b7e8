/*
 * Answers the requests of conversion filters by passing them on to `CameraServices`, `Application`
 * and Qt. The object's own state is one constant flag; the camera is identified by the `context`
 * that comes with each call.
 */
#include "application/engine/hosting/generic_conversion_filter_impl.h"

#include "application/engine/application.h"
#include "application/engine/hosting/camera_services.h"

#include <QCoreApplication>

namespace Ostrel {

namespace {
// The pointer serves purely as a number here and is never dereferenced.
CameraKey cameraKey(void* context) {
    return reinterpret_cast<std::uintptr_t>(context);
}
} // namespace

GenericConversionFilterImpl::GenericConversionFilterImpl(void*, bool isForRecording)
    : m_isAlwaysLive(isForRecording) {}

Common::BufferAllocator GenericConversionFilterImpl::bufferAllocator() {
    return [](std::uint64_t size) { return Common::Buffer::create(size); };
}

Common::FrameHandle GenericConversionFilterImpl::cameraFrame(void* context, std::uint64_t frameNumber) {
    // While frames are live, return before any lookup, so `readFrame` is reached only in the
    // review.
    if (isLive(context))
        return {};
    // A failed lookup looks to the filter like a missing frame: it gets null instead of an
    // exception.
    try {
        return CameraServices::instance().readFrame(cameraKey(context), frameNumber);
    } catch (...) {
        return {};
    }
}

bool GenericConversionFilterImpl::isLive(void*) {
    return m_isAlwaysLive || CameraServices::instance().isLive();
}

std::string GenericConversionFilterImpl::applicationDirectory() {
    return QCoreApplication::applicationDirPath().toStdString();
}
std::string GenericConversionFilterImpl::applicationDirectoryCopy() {
    return applicationDirectory();
}
std::string GenericConversionFilterImpl::configDirectory() {
    return Application::directory(Application::Config).toStdString();
}

bool GenericConversionFilterImpl::isInteractive() {
    return true;
}

int GenericConversionFilterImpl::controlCamera(void* context, std::uint16_t code, int value,
                                               std::intptr_t first, std::intptr_t second, std::intptr_t third,
                                               std::intptr_t fourth, std::intptr_t fifth, std::intptr_t sixth,
                                               std::intptr_t seventh) {
    // Unlike in `cameraFrame`, exceptions pass through to the caller. The seven arguments keep
    // their order.
    return CameraServices::instance().generalControl(cameraKey(context), code, value,
                                                     {first, second, third, fourth, fifth, sixth, seventh});
}

} // namespace Ostrel
