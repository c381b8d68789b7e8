/*
 * Receives and decodes each camera with its own GStreamer pipeline and measures how old the
 * pictures are on arrival. The end of each pipeline calls back with every picture, and the
 * callback adds the number shown in it to one collection that all pipelines share. The callbacks
 * run in GStreamer's threads, so the collection must be thread-safe and must exist until all
 * pipelines have stopped.
 */
#include "benchmarks/network_cameras/pipelines.h"

#include <cstdlib>
#include <string>
#include <thread>

#include <gst/app/gstappsink.h>
#include <gst/video/video.h>

namespace {

GstFlowReturn takePicture(GstAppSink* sink, void* pictures) {
    GstSample* const sample = gst_app_sink_pull_sample(sink);
    GstVideoInfo info;
    GstVideoFrame frame;
    if (gst_video_info_from_caps(&info, gst_sample_get_caps(sample)) &&
        gst_video_frame_map(&frame, &info, gst_sample_get_buffer(sample), GST_MAP_READ)) {
        static_cast<ClockedPictures*>(pictures)->add(
            clipNumber(static_cast<const std::uint8_t*>(GST_VIDEO_FRAME_PLANE_DATA(&frame, 0)), info.width,
                       info.height, std::size_t(GST_VIDEO_FRAME_PLANE_STRIDE(&frame, 0)), 3));
        gst_video_frame_unmap(&frame);
    }
    // Pulling the sample made this function its owner.
    gst_sample_unref(sample);
    return GST_FLOW_OK;
}

} // namespace

Result runPipelines(const char* url, int cameras, int seconds) {
    gst_init(nullptr, nullptr);
    ClockedPictures pictures;
    const std::string description =
        std::string("rtspsrc latency=0 protocols=udp location=") + url +
        " ! rtph264depay ! avdec_h264 max-threads=1 ! videoconvert ! video/x-raw,format=BGR ! "
        "appsink name=pictures sync=false";
    std::vector<GstElement*> pipelines;
    for (int number = 0; number < cameras; ++number) {
        GstElement* const pipeline = gst_parse_launch(description.c_str(), nullptr);
        GstElement* const sink = gst_bin_get_by_name(GST_BIN(pipeline), "pictures");
        GstAppSinkCallbacks callbacks{};
        callbacks.new_sample = takePicture;
        gst_app_sink_set_callbacks(GST_APP_SINK(sink), &callbacks, &pictures, nullptr);
        // Getting the element by name added a reference; the pipeline keeps its own.
        gst_object_unref(sink);
        gst_element_set_state(pipeline, GST_STATE_PLAYING);
        pipelines.push_back(pipeline);
    }
    // Gives the streams time to start. `begin` drops what arrived until then.
    std::this_thread::sleep_for(std::chrono::seconds(5));
    pictures.begin();
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    const Result result = pictures.end();
    for (GstElement* const pipeline : pipelines) {
        // Stops the pipeline's threads, so that no callback uses `pictures` after the return.
        gst_element_set_state(pipeline, GST_STATE_NULL);
        gst_object_unref(pipeline);
    }
    return result;
}
