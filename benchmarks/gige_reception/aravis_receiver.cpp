/*
 * Receives the pictures of several cameras with Aravis and measures the complete images and the
 * processor time. The cameras are opened before the meter exists, so connecting isn't counted.
 * Acquisition then starts, and one thread per camera empties that camera's stream into the shared
 * meter. The threads end by themselves when no more buffers come, and the result is read after
 * that.
 */
#include "benchmarks/gige_reception/receivers.h"
#include "common/system/raise.h"

#include <memory>
#include <thread>
#include <vector>

// Qt defines a macro with the same name.
#undef signals
#include <arv.h>

namespace {

struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};

// The stream is declared last, so it is released before its camera.
struct Camera {
    std::unique_ptr<ArvCamera, Unref> camera;
    std::unique_ptr<ArvStream, Unref> stream;
};

void check(GError* error) {
    if (error)
        Common::raise(std::string("Aravis: ") + error->message);
}

Camera open(const QHostAddress& address, int packetSize, AravisSource source) {
    constexpr int buffers = 50, socketBuffer = 32 << 20;
    GError* error = nullptr;
    Camera result;
    result.camera.reset(arv_camera_new(address.toString().toLatin1().constData(), &error));
    check(error);
    ArvCamera* const camera = result.camera.get();
    // The options take effect when the stream is created, so they must be set before that.
    arv_camera_gv_set_stream_options(camera, source == AravisSource::Socket
                                                 ? ARV_GV_STREAM_OPTION_PACKET_SOCKET_DISABLED
                                                 : ARV_GV_STREAM_OPTION_NONE);
    // Keeps Aravis from choosing another packet size than the one set below, which would make the
    // runs incomparable.
    arv_camera_gv_set_packet_size_adjustment(camera, ARV_GV_PACKET_SIZE_ADJUSTMENT_NEVER);
    arv_camera_gv_set_packet_size(camera, packetSize, &error);
    check(error);
    result.stream.reset(arv_camera_create_stream(camera, nullptr, nullptr, &error));
    check(error);
    g_object_set(result.stream.get(), "packet-resend", ARV_GV_STREAM_PACKET_RESEND_NEVER, "socket-buffer",
                 ARV_GV_STREAM_SOCKET_BUFFER_FIXED, "socket-buffer-size", socketBuffer, nullptr);
    for (int i = 0; i < buffers; ++i)
        arv_stream_push_buffer(result.stream.get(),
                               arv_buffer_new(Transmission::width * Transmission::height, nullptr));
    return result;
}

void receive(ArvStream* stream, ReceptionMeter& meter) {
    constexpr guint64 microseconds = 2'000'000;
    while (ArvBuffer* const buffer = arv_stream_timeout_pop_buffer(stream, microseconds)) {
        // Incomplete images aren't counted, but their buffers go back as well, or the stream would
        // run out of its 50 buffers.
        if (arv_buffer_get_status(buffer) == ARV_BUFFER_STATUS_SUCCESS)
            meter.countImage();
        arv_stream_push_buffer(stream, buffer);
    }
}

} // namespace

Reception receiveWithAravis(const Transmission& transmission, AravisSource source) {
    std::vector<Camera> cameras;
    for (int camera = 0; camera < transmission.cameras; ++camera)
        cameras.push_back(open(Transmission::address(camera), transmission.packetSize, source));
    ReceptionMeter meter;
    for (const Camera& each : cameras) {
        GError* error = nullptr;
        arv_camera_start_acquisition(each.camera.get(), &error);
        check(error);
    }
    std::vector<std::thread> threads;
    for (const Camera& each : cameras)
        threads.emplace_back([&] { receive(each.stream.get(), meter); });
    for (std::thread& thread : threads)
        thread.join();
    for (const Camera& each : cameras)
        arv_camera_stop_acquisition(each.camera.get(), nullptr);
    // The meter reads its result without a lock, which is fine because all threads have been
    // joined.
    return meter.result();
}
