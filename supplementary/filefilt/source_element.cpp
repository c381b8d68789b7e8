#include "supplementary/filefilt/source_element.h"

#include <stdexcept>

namespace {

struct Element {
    GstPushSrc parent;
    SharedSource* source;
};

struct ElementClass {
    GstPushSrcClass parent;
    const SourceDescription* description;
};

/// The class `GstPushSrc`, from which the elements are derived.
GstBaseSrcClass* base = nullptr;

SharedSource& sourceOf(void* element) {
    return *static_cast<Element*>(element)->source;
}

void report(void* element, const std::exception& error) {
    // The text may contain names from shared memory, which can be any bytes.
    char* const text = g_utf8_make_valid(error.what(), -1);
    GST_ELEMENT_ERROR(element, RESOURCE, READ, ("%s", text), (nullptr));
    g_free(text);
}

gboolean start(GstBaseSrc* element) try {
    sourceOf(element).start();
    return true;
} catch (const std::exception& error) {
    report(element, error);
    return false;
}

gboolean stop(GstBaseSrc* element) {
    sourceOf(element).stop();
    return true;
}

gboolean unlock(GstBaseSrc* element) {
    sourceOf(element).interrupt(true);
    return true;
}

gboolean unlockStop(GstBaseSrc* element) {
    sourceOf(element).interrupt(false);
    return true;
}

GstFlowReturn create(GstPushSrc* element, GstBuffer** buffer) try {
    return sourceOf(element).create(*buffer);
} catch (const std::exception& error) {
    report(element, error);
    return GST_FLOW_ERROR;
}

GstCaps* getCaps(GstBaseSrc* element, GstCaps* filter) {
    GstCaps* const caps = sourceOf(element).caps();
    if (!caps)
        return base->get_caps(element, filter);
    if (!filter)
        return caps;
    GstCaps* const common = gst_caps_intersect_full(filter, caps, GST_CAPS_INTERSECT_FIRST);
    gst_caps_unref(caps);
    return common;
}

gboolean query(GstBaseSrc* element, GstQuery* query) {
    const std::optional<GstClockTime> duration = sourceOf(element).duration();
    if (GST_QUERY_TYPE(query) != GST_QUERY_LATENCY || !duration)
        return base->query(element, query);
    // A sample isn't available until the end of its time. If its time begins when it arrives, there is no
    // latency.
    gst_query_set_latency(query, true, gst_base_src_get_do_timestamp(element) ? 0 : *duration,
                          GST_CLOCK_TIME_NONE);
    return true;
}

gboolean event(GstBaseSrc* element, GstEvent* event) {
    if (GST_EVENT_TYPE(event) == GST_EVENT_QOS) {
        GstQOSType type;
        GstClockTimeDiff lateness;
        GstClockTime timestamp;
        gst_event_parse_qos(event, &type, nullptr, &lateness, &timestamp);
        if (type != GST_QOS_TYPE_THROTTLE && GST_CLOCK_TIME_IS_VALID(timestamp))
            sourceOf(element).noteLateness(timestamp, lateness);
    }
    return base->event(element, event);
}

void finalize(GObject* object) {
    delete &sourceOf(object);
    G_OBJECT_CLASS(base)->finalize(object);
}

void initializeClass(void* classData, void* descriptionData) {
    const auto& description = *static_cast<const SourceDescription*>(descriptionData);
    static_cast<ElementClass*>(classData)->description = &description;
    base = GST_BASE_SRC_CLASS(g_type_class_peek_parent(classData));

    G_OBJECT_CLASS(classData)->finalize = finalize;
    GstElementClass* const element = GST_ELEMENT_CLASS(classData);
    gst_element_class_set_static_metadata(element, description.longName, description.kind,
                                          description.purpose, "Ventrock");
    GstCaps* const caps = gst_caps_from_string(description.caps);
    gst_element_class_add_pad_template(element,
                                       gst_pad_template_new("src", GST_PAD_SRC, GST_PAD_ALWAYS, caps));
    gst_caps_unref(caps);

    GstBaseSrcClass* const source = GST_BASE_SRC_CLASS(classData);
    source->start = start;
    source->stop = stop;
    source->unlock = unlock;
    source->unlock_stop = unlockStop;
    source->get_caps = getCaps;
    source->query = query;
    source->event = event;
    GST_PUSH_SRC_CLASS(classData)->create = create;
}

void initialize(GTypeInstance* instance, void* classData) {
    GstBaseSrc* const element = GST_BASE_SRC(instance);
    gst_base_src_set_live(element, true);
    gst_base_src_set_format(element, GST_FORMAT_TIME);
    reinterpret_cast<Element*>(instance)->source =
        static_cast<ElementClass*>(classData)->description->create(element);
}

} // namespace

bool registerSource(GstPlugin* plugin, const SourceDescription& description) {
    GTypeInfo info{};
    info.class_size = sizeof(ElementClass);
    info.class_init = initializeClass;
    info.class_data = &description;
    info.instance_size = sizeof(Element);
    info.instance_init = initialize;
    const GType type = g_type_register_static(GST_TYPE_PUSH_SRC, description.type, &info, GTypeFlags(0));
    return gst_element_register(plugin, description.name, GST_RANK_MARGINAL, type);
}
