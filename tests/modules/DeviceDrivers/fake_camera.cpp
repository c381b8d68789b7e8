/*
 * Simulates a streaming device whose behaviour a test scripts and whose calls it can inspect. Each
 * identifier has one `FakeCamera`; `sdOpen` returns it as the driver pointer, and the other driver
 * functions cast that pointer back. Recording runs from prepare through repeated record calls to
 * end, and each record call takes its outcome from `nextResponse`. That function sleeps on the
 * camera's condition variable, so a stop sent through `sdNotify` has to come from another thread.
 * With FAKE_CAMERA_OWN_FRAMES defined, the module also exports functions that deliver complete
 * frames instead of filling buffers.
 */
#include "tests/modules/fake_camera.h"

#include "common/system/raise.h"
#include "common/system/text.h"

#include <QtGlobal>

#include <cstring>
#include <map>
#include <memory>

using namespace DeviceDriver;

namespace {

// The cast is unchecked: `driver` must be a pointer that `sdOpen` returned.
FakeCamera& camera(void* driver) {
    return *static_cast<FakeCamera*>(driver);
}

void throwIfMeant(FakeCamera& camera, const std::string& function) {
    if (camera.throws(function))
        Common::raiseUnlogged(function + " throws.");
}

// The call is noted first, then the test's hook runs, and only then may it throw. A call that
// throws is therefore still on record.
void call(FakeCamera& camera, const std::string& function, const std::string& arguments = {}) {
    camera.note(function + arguments);
    if (camera.during)
        camera.during(function);
    throwIfMeant(camera, function);
}

/// Waits as described in the script. A stop ends the wait, and has no further effect.
FakeCamera::Response nextResponse(FakeCamera& camera) {
    std::unique_lock lock(camera.mutex);
    // Set under the lock and announced, so that a test can wait until a fetch has really begun.
    camera.isFetching = true;
    camera.changed.notify_all();
    // This wait looks only at `hangs`, so a stop can't end it. The test must clear `hangs` and
    // notify.
    camera.changed.wait(lock, [&] { return !camera.hangs; });
    FakeCamera::Response response;
    std::chrono::microseconds wait = camera.period;
    if (!camera.responses.empty()) {
        // The response leaves the queue before its wait. If a stop arrives during that wait, the
        // response is replaced and doesn't come back.
        response = camera.responses.front();
        camera.responses.pop_front();
        wait = response.wait;
    } else if (wait.count() != 0) {
        // Without a script, frames are numbered and go through the buffers in turn: with 4
        // buffers, value 6 lands in buffer 2.
        response.value = camera.nextValue++;
        response.bufferIndex = static_cast<int>(response.value % camera.pingPong.bufferCount);
    } else {
        // Neither a script nor a period means that no frame is due, so in practice only a stop
        // ends the wait.
        wait = std::chrono::hours(1);
    }
    // Frames that are already available are delivered immediately, so that a stop can't discard them.
    if (wait.count() != 0 && camera.changed.wait_for(lock, wait, [&] { return camera.isStopped; }))
        response = {stopped};
    camera.isStopped = false;
    camera.isFetching = false;
    return response;
}

// Repeats the value in whole 4-byte steps. Of 10 bytes the last 2 stay as they were.
void fill(void* image, std::size_t size, std::uint32_t value) {
    for (std::size_t i = 0; i + sizeof value <= size; i += sizeof value)
        std::memcpy(static_cast<char*>(image) + i, &value, sizeof value);
}

void end(FakeCamera& camera, const std::string& function) {
    std::unique_lock lock(camera.mutex);
    // Copied under the lock, which is released before `call`, so that the test's hook doesn't run
    // with the mutex held. The note then shows whether the host ended or closed the device during
    // a fetch.
    const bool isFetching = camera.isFetching;
    lock.unlock();
    call(camera, function, isFetching ? " while a frame is awaited" : "");
}

} // namespace

extern "C" {

Q_DECL_EXPORT FakeCamera& fakeCamera(const std::string& identifier) {
    // The cameras live until the module's statics are destroyed, and the pointers in the map keep
    // their addresses stable. A test can thus script a camera before it is opened and read its
    // notes after it is closed.
    static std::map<std::string, std::unique_ptr<FakeCamera>> cameras;
    std::unique_ptr<FakeCamera>& camera = cameras[identifier];
    if (!camera) {
        camera = std::make_unique<FakeCamera>();
        camera->setFormat(Common::VideoDataType::create(8, 64, 64, 48, Common::VideoFormat::Monochrome));
    }
    return *camera;
}

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    // There is no driver pointer at this point, so a camera with a fixed identifier decides
    // whether to throw.
    throwIfMeant(fakeCamera(""), "qvGetFilterType");
    Common::toWide("STREAMING_DEVICE", type, 256);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t* label) {
    Common::toWide("Fake camera", label, 256);
}
Q_DECL_EXPORT void qvGetErrorString(void* driver, char16_t* text) {
    throwIfMeant(camera(driver), "qvGetErrorString");
    Common::toWide(Common::toUtf8(camera(driver).error).c_str(), text, 256);
}

Q_DECL_EXPORT void* sdOpen(HostHandle host, int newDevice, StreamingDeviceInfo* info, const void* config,
                           void*, HostCallback callback, int* created, const char16_t* deviceIdentifier,
                           char16_t*, char16_t*, char16_t*) {
    FakeCamera& camera = fakeCamera(Common::toUtf8(deviceIdentifier));
    const auto* bytes = static_cast<const std::uint8_t*>(config);
    camera.openedWith = *info;
    // Without a configuration both ends of the range are null, which empties the stored copy.
    camera.openedWithConfig.assign(bytes, bytes ? bytes + StreamingDeviceInfo::configSize : bytes);
    camera.host = host;
    camera.callback = callback;
    // Everything the host passed is stored by now, so a test can check it even if opening throws
    // or is refused. On refusal, `created` and `info` stay untouched.
    call(camera, "sdOpen", newDevice ? " new" : "");
    if (!camera.opens)
        return nullptr;
    *created = camera.createsDevice;
    *info = camera.info;
    return &camera;
}
Q_DECL_EXPORT int sdClose(void* driver) {
    end(camera(driver), "sdClose");
    return 1;
}
Q_DECL_EXPORT int sdGetConfig(void* driver, void* config) {
    call(camera(driver), "sdGetConfig");
    std::memcpy(config, camera(driver).config.data(), camera(driver).config.size());
    return 1;
}
Q_DECL_EXPORT int sdSetConfig(void* driver, const void* config) {
    // Comes before the copy, so an exception leaves the old configuration in place.
    call(camera(driver), "sdSetConfig");
    std::memcpy(camera(driver).config.data(), config, camera(driver).config.size());
    return 1;
}
Q_DECL_EXPORT int sdShowDialog(void* driver, void*, StreamingDeviceInfo* info) {
    call(camera(driver), "sdShowDialog");
    *info = camera(driver).info;
    return 1;
}
Q_DECL_EXPORT int sdGetFlags(void* driver) {
    throwIfMeant(camera(driver), "sdGetFlags");
    return camera(driver).flags;
}
Q_DECL_EXPORT void* sdEmbedDialog(void* driver, int) {
    throwIfMeant(camera(driver), "sdEmbedDialog");
    return nullptr;
}

Q_DECL_EXPORT int sdGetPingPongInfo(void* driver, PingPongInfo* info) {
    throwIfMeant(camera(driver), "sdGetPingPongInfo");
    *info = camera(driver).pingPong;
    return 1;
}
Q_DECL_EXPORT int sdPrepareRecord(void* driver, void** buffers, void*, int liveOnly, int) {
    FakeCamera& fake = camera(driver);
    call(fake, "sdPrepareRecord", liveOnly ? " live" : "");
    // The host receives pointers into the camera's own vectors. They hold until the next prepare
    // call, which replaces the vectors. Otherwise the host's own buffers are used.
    if (fake.pingPong.driverAllocates) {
        fake.ownBuffers.assign(fake.pingPong.bufferCount, std::vector<std::uint8_t>(fake.info.frameSize));
        for (auto& own : fake.ownBuffers)
            *buffers++ = own.data();
    }
    fake.isStopped = false;
    return fake.arms;
}
Q_DECL_EXPORT int sdRecordFrame(void* driver, void** buffers, int* bufferIndex, void*,
                                std::uint64_t* timestamp, int) {
    FakeCamera& fake = camera(driver);
    throwIfMeant(fake, "sdRecordFrame");
    const FakeCamera::Response response = nextResponse(fake);
    const int index = response.bufferIndex;
    // Pixels are written only for a successful result with an index in range. The index itself is
    // passed on either way, so a script can confront the host with a bad one.
    if (response.result == 1 && index >= 0 && index < static_cast<int>(fake.pingPong.bufferCount)) {
        if (fake.compress)
            fake.compress(static_cast<std::uint8_t*>(buffers[index]));
        else
            fill(buffers[index], fake.info.frameSize, response.value);
    }
    *bufferIndex = index;
    *timestamp = response.timestamp;
    return response.result;
}
Q_DECL_EXPORT int sdEndRecord(void* driver) {
    end(camera(driver), "sdEndRecord");
    return 7;
}

Q_DECL_EXPORT int sdNotify(void* driver, int code, Argument, Argument second, Argument, Argument, Argument,
                           Argument, Argument, Argument) {
    FakeCamera& fake = camera(driver);
    fake.note("sdNotify " + std::to_string(code));
    throwIfMeant(fake, "sdNotify");
    if (code == Stop) {
        const std::lock_guard lock(fake.mutex);
        // A stop counts only while a frame is being fetched. Sent at another time it leaves the
        // flag false, and the next fetch waits as usual.
        fake.isStopped = fake.isFetching;
        fake.changed.notify_all();
    }
    // Returning the second argument lets a caller see that it arrived unchanged.
    return static_cast<int>(second);
}
Q_DECL_EXPORT int sdGeneralControl(void* driver, int request, Argument, Argument, Argument, Argument,
                                   Argument, Argument, Argument, Argument last) {
    throwIfMeant(camera(driver), "sdGeneralControl");
    // The last argument must hold the address of an int. Request 5 with 3 behind that address
    // gives 8.
    return request + *reinterpret_cast<int*>(last);
}

#ifdef FAKE_CAMERA_OWN_FRAMES
Q_DECL_EXPORT int sdPrepareRecordEx(void* driver, Common::DataTypeHandle dataType, int liveOnly, int) {
    call(camera(driver), "sdPrepareRecordEx",
         ' ' + std::string(dataType->toString().c_str()) + (liveOnly ? " live" : ""));
    return camera(driver).arms;
}
Q_DECL_EXPORT int sdRecordFrameEx(void* driver, Common::FrameHandle* frame, int* hasTimestamp, int) {
    FakeCamera& fake = camera(driver);
    throwIfMeant(fake, "sdRecordFrameEx");
    const FakeCamera::Response response = nextResponse(fake);
    // For other results the host's frame and timestamp flag keep their values.
    if (response.result != 1)
        return response.result;
    // Each frame gets a new buffer, so earlier frames keep their pixels. The buffer index of the
    // response plays no part here.
    const Common::BufferHandle image = Common::Buffer::create(fake.info.frameSize);
    fill(image->getData(), image->getSize(), response.value);
    *frame =
        Common::Frame::create(dataTypeFromInfo(fake.info), image, Common::Timestamp(response.timestamp), 99);
    *hasTimestamp = response.timestamp != 0;
    return 1;
}
#endif

} // extern "C"
