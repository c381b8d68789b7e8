/*
 * Lets Aravis evaluate a camera description with a GenApi::Port in place of a camera. A small
 * GObject class poses as the device: Aravis' features call its memory functions, and these pass
 * the request on to the port. Errors cross the border between C and C++ in both directions. An
 * exception from the port becomes a GError for Aravis, and `resultOf` turns a GError from Aravis
 * into an empty optional for the caller.
 */
#include "aravis_map.h"

extern "C" {
#include <arv.h>
}

#include <stdexcept>

namespace {

// GObject treats a pointer to this as a pointer to its parent class, so `parent` must remain the
// first member. The same holds for CameraClass.
struct Camera {
    ArvDevice parent;
    // A plain pointer, because GObject allocates this struct without running C++ constructors or
    // destructors. AravisMap::Impl shares ownership of the port and so keeps it alive.
    GenApi::Port* port;
};
struct CameraClass {
    ArvDeviceClass parent;
};
// Defines camera_get_type and expects functions with exactly the names camera_init and
// camera_class_init.
G_DEFINE_TYPE(Camera, camera, ARV_TYPE_DEVICE)

template <typename Access>
gboolean runReportingErrors(GError** error, Access access) {
    try {
        access();
        return TRUE;
    } catch (const std::exception& problem) {
        // No exception may leave this function, because its caller is C code. The message is
        // passed as an argument of "%s", so percent signs in it do no harm.
        g_set_error(error, ARV_DEVICE_ERROR, ARV_DEVICE_ERROR_TRANSFER_ERROR, "%s", problem.what());
        return FALSE;
    }
}

void camera_init(Camera*) {}

void camera_class_init(CameraClass* type) {
    // A lambda can be stored as a C function pointer only if it captures nothing. That is why the
    // port is found through the device and not through a capture.
    type->parent.read_memory = [](ArvDevice* device, guint64 address, guint32 size, void* buffer,
                                  GError** error) {
        return runReportingErrors(
            error, [&] { reinterpret_cast<Camera*>(device)->port->read(buffer, address, size); });
    };
    // With `auto*`, the lambda fits the function pointer whether Aravis declares the buffer as
    // const or not.
    type->parent.write_memory = [](ArvDevice* device, guint64 address, guint32 size, auto* buffer,
                                   GError** error) {
        return runReportingErrors(
            error, [&] { reinterpret_cast<Camera*>(device)->port->write(buffer, address, size); });
    };
}

/// Returns the result of `call`, or nothing if it reports an error through its last argument.
template <typename Call>
auto resultOf(Call call) -> std::optional<decltype(call(nullptr))> {
    // GLib requires that the error is null before the call. Afterwards the pointer alone tells
    // whether the call failed, since a result such as 0 can also be a valid value.
    GError* error = nullptr;
    const auto result = call(&error);
    if (!error)
        return result;
    g_error_free(error);
    return {};
}
template <typename Call>
bool succeeds(Call call) {
    // Aravis' setters return nothing, so the comma operator supplies `true` as a result that
    // `resultOf` can store.
    return resultOf([&](GError** error) { return call(error), true; }).has_value();
}

} // namespace

struct AravisMap::Impl {
    ArvGcNode* node(const std::string& name) const { return arv_gc_get_node(features, name.c_str()); }

    std::shared_ptr<GenApi::Port> port;
    Camera* camera;
    ArvGc* features;
};

AravisMap::AravisMap(const QByteArray& description, std::shared_ptr<GenApi::Port> port)
    : m_impl(std::make_unique<Impl>()) {
    m_impl->camera = static_cast<Camera*>(g_object_new(camera_get_type(), nullptr));
    // Must be done before the next line, which leaves `port` empty. The device needs its port
    // before the features can read memory through it.
    m_impl->camera->port = port.get();
    m_impl->port = std::move(port);
    m_impl->features =
        arv_gc_new(ARV_DEVICE(m_impl->camera), description.constData(), std::size_t(description.size()));
    if (!m_impl->features)
        throw std::runtime_error("Aravis can't read the description.");
}

AravisMap::~AravisMap() {
    // The features were created for this camera, so they are released first. The port goes last,
    // when `m_impl` is destroyed after this body.
    g_object_unref(m_impl->features);
    g_object_unref(m_impl->camera);
}

std::optional<std::int64_t> AravisMap::integer(const std::string& feature) const {
    ArvGcNode* const node = m_impl->node(feature);
    // The node's class decides which function is called. Booleans and enumerations are returned as
    // numbers, so that tests can compare all three kinds in the same way.
    return resultOf([=](GError** error) -> std::int64_t {
        return ARV_IS_GC_BOOLEAN(node) ? arv_gc_boolean_get_value(ARV_GC_BOOLEAN(node), error)
               : ARV_IS_GC_ENUMERATION(node)
                   ? arv_gc_enumeration_get_int_value(ARV_GC_ENUMERATION(node), error)
                   : arv_gc_integer_get_value(ARV_GC_INTEGER(node), error);
    });
}

std::optional<double> AravisMap::real(const std::string& feature) const {
    return resultOf(
        [&](GError** error) { return arv_gc_float_get_value(ARV_GC_FLOAT(m_impl->node(feature)), error); });
}

std::optional<std::string> AravisMap::text(const std::string& feature) const {
    return resultOf([&](GError** error) {
        const char* const text = arv_gc_string_get_value(ARV_GC_STRING(m_impl->node(feature)), error);
        // A std::string can't be made from a null pointer. This line also runs after an error,
        // before `resultOf` discards the result.
        return std::string(text ? text : "");
    });
}

std::optional<std::vector<std::int64_t>> AravisMap::integerLimits(const std::string& feature) const {
    ArvGcInteger* const node = ARV_GC_INTEGER(m_impl->node(feature));
    const auto minimum = resultOf([=](GError** error) { return arv_gc_integer_get_min(node, error); });
    const auto maximum = resultOf([=](GError** error) { return arv_gc_integer_get_max(node, error); });
    const auto step = resultOf([=](GError** error) { return arv_gc_integer_get_inc(node, error); });
    // One limit that can't be read makes the whole result empty, so callers never get a shorter
    // list.
    if (!minimum || !maximum || !step)
        return {};
    return std::vector<std::int64_t>{*minimum, *maximum, *step};
}

std::optional<std::vector<double>> AravisMap::realLimits(const std::string& feature) const {
    ArvGcFloat* const node = ARV_GC_FLOAT(m_impl->node(feature));
    const auto minimum = resultOf([=](GError** error) { return arv_gc_float_get_min(node, error); });
    const auto maximum = resultOf([=](GError** error) { return arv_gc_float_get_max(node, error); });
    if (!minimum || !maximum)
        return {};
    return std::vector<double>{*minimum, *maximum};
}

std::optional<std::vector<std::string>> AravisMap::symbolics(const std::string& feature) const {
    return resultOf([&](GError** error) {
        guint count = 0;
        // The array belongs to the caller, but the names in it belong to the nodes, so only the
        // array is freed. If an error leaves `count` at 0, the list is empty.
        const char** const names = arv_gc_enumeration_dup_available_string_values(
            ARV_GC_ENUMERATION(m_impl->node(feature)), &count, error);
        std::vector<std::string> symbolics(names, names + count);
        g_free(names);
        return symbolics;
    });
}

bool AravisMap::setInteger(const std::string& feature, std::int64_t value) {
    // Distinguishes the same kinds of nodes as `integer`. For a boolean, each value but 0 means
    // true.
    ArvGcNode* const node = m_impl->node(feature);
    return succeeds([=](GError** error) {
        if (ARV_IS_GC_BOOLEAN(node))
            arv_gc_boolean_set_value(ARV_GC_BOOLEAN(node), value != 0, error);
        else if (ARV_IS_GC_ENUMERATION(node))
            arv_gc_enumeration_set_int_value(ARV_GC_ENUMERATION(node), value, error);
        else
            arv_gc_integer_set_value(ARV_GC_INTEGER(node), value, error);
    });
}

bool AravisMap::setReal(const std::string& feature, double value) {
    return succeeds(
        [&](GError** error) { arv_gc_float_set_value(ARV_GC_FLOAT(m_impl->node(feature)), value, error); });
}

bool AravisMap::setText(const std::string& feature, const std::string& value) {
    return succeeds([&](GError** error) {
        arv_gc_string_set_value(ARV_GC_STRING(m_impl->node(feature)), value.c_str(), error);
    });
}

bool AravisMap::execute(const std::string& feature) {
    return succeeds(
        [&](GError** error) { arv_gc_command_execute(ARV_GC_COMMAND(m_impl->node(feature)), error); });
}

namespace {

template <typename Set, typename Evaluate, typename Value>
auto calculated(const std::string& formula, Set set, Evaluate evaluate, Value x, Value y) {
    ArvEvaluator* const evaluator = arv_evaluator_new(formula.c_str());
    set(evaluator, "X", x);
    set(evaluator, "Y", y);
    // `Value(...)` gives the optional the type of the variables, whichever type Aravis returns.
    // The result is a copy, so the evaluator can be released afterwards. Errors in the formula
    // come out here as an empty result.
    const auto result = resultOf([&](GError** error) { return Value(evaluate(evaluator, error)); });
    g_object_unref(evaluator);
    return result;
}

} // namespace

std::optional<std::int64_t> AravisMap::calculate(const std::string& formula, std::int64_t x, std::int64_t y) {
    return calculated(formula, arv_evaluator_set_int64_variable, arv_evaluator_evaluate_as_int64, x, y);
}
std::optional<double> AravisMap::calculate(const std::string& formula, double x, double y) {
    return calculated(formula, arv_evaluator_set_double_variable, arv_evaluator_evaluate_as_double, x, y);
}
