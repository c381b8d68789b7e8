#pragma once

#include <gst/app/gstappsink.h>

#include <memory>
#include <stdexcept>
#include <string>

/// Runs a GStreamer pipeline, like `gst-launch-1.0`.
class Pipeline {
public:
    struct Buffer {
        std::string caps, bytes;
        GstClockTime time, duration;
    };

    explicit Pipeline(const std::string& description)
        : m_pipeline(gst_parse_launch(description.c_str(), nullptr)),
          m_bus(gst_element_get_bus(m_pipeline)) {}
    ~Pipeline() {
        stop();
        gst_object_unref(m_bus);
        gst_object_unref(m_pipeline);
    }

    /// Returns false on failure. `message` then returns the reason.
    bool play() { return gst_element_set_state(m_pipeline, GST_STATE_PLAYING) != GST_STATE_CHANGE_FAILURE; }
    void stop() { gst_element_set_state(m_pipeline, GST_STATE_NULL); }

    /// Returns the text of the next error, or of the next message of another type. Returns an empty string at
    /// the end of the stream, or if no message arrives in time.
    std::string message(GstMessageType type = GST_MESSAGE_ERROR, GstClockTime timeout = 60 * GST_SECOND) {
        GstMessage* const message =
            gst_bus_timed_pop_filtered(m_bus, timeout, GstMessageType(type | GST_MESSAGE_EOS));
        if (!message)
            return "";
        GError* error = nullptr;
        if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR)
            gst_message_parse_error(message, &error, nullptr);
        else if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_WARNING)
            gst_message_parse_warning(message, &error, nullptr);
        const std::string text = error ? error->message : "";
        g_clear_error(&error);
        gst_message_unref(message);
        return text;
    }

    /// Returns the next buffer from the `appsink` called "out". If none arrives in time, its time is invalid.
    Buffer next(GstClockTime timeout = 20 * GST_SECOND) {
        Buffer result{"", "", GST_CLOCK_TIME_NONE, GST_CLOCK_TIME_NONE};
        GstElement* const sink = element("out");
        if (GstSample* const sample = gst_app_sink_try_pull_sample(GST_APP_SINK(sink), timeout)) {
            GstBuffer* const buffer = gst_sample_get_buffer(sample);
            GstMapInfo memory;
            gst_buffer_map(buffer, &memory, GST_MAP_READ);
            char* const caps = gst_caps_to_string(gst_sample_get_caps(sample));
            result = {caps,
                      {reinterpret_cast<const char*>(memory.data), memory.size},
                      GST_BUFFER_PTS(buffer),
                      GST_BUFFER_DURATION(buffer)};
            g_free(caps);
            gst_buffer_unmap(buffer, &memory);
            gst_sample_unref(sample);
        }
        gst_object_unref(sink);
        return result;
    }

    /// Returns the number of buffers shown by the sink called "out".
    std::uint64_t shown() {
        GstElement* const sink = element("out");
        GstStructure* statistics = nullptr;
        g_object_get(sink, "stats", &statistics, nullptr);
        guint64 count = 0;
        gst_structure_get_uint64(statistics, "rendered", &count);
        gst_structure_free(statistics);
        gst_object_unref(sink);
        return count;
    }

private:
    GstElement* element(const char* name) { return gst_bin_get_by_name(GST_BIN(m_pipeline), name); }

    GstElement* const m_pipeline;
    GstBus* const m_bus;
};
