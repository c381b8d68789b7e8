/*
 * Reads and sets the exposure time through the camera's GenApi node map. Both functions look up
 * the node first and use it as an integer or, failing that, as a float. A null node matches
 * neither, so nothing happens.
 */
#include "supplementary/devicedrivers/genicam/driver/exposure.h"

#include "supplementary/devicedrivers/genicam/genicam_camera.h"

namespace Exposure {

namespace {

GenApi::INode* findNode(const GenicamCamera& camera) {
    GenApi::INode* found = nullptr;
    // The loop doesn't stop at the first match, so the last name that the camera has wins: with
    // both ExposureTimeAbs and ExposureTimeRaw, ExposureTimeRaw is used.
    for (const char* name : {"ExposureTime", "ExposureTimeAbs", "ExposureTimeRaw"})
        if (GenApi::INode* const node = camera.nodeMap()->GetNode(name))
            found = node;
    return found;
}

template <typename Node>
void read(const Node& node, double* value, double* minimum, double* maximum) {
    if (value)
        *value = double(node->GetValue());
    if (minimum)
        *minimum = double(node->GetMin());
    if (maximum)
        *maximum = double(node->GetMax());
}

} // namespace

void set(const GenicamCamera& camera, double value) {
    GenApi::INode* const node = findNode(camera);
    // The cast drops the fraction: 99.9 is set as 99.
    if (const GenApi::CIntegerPtr integer = node)
        integer->SetValue(std::int64_t(value));
    else if (const GenApi::CFloatPtr number = node)
        number->SetValue(value);
}

void get(const GenicamCamera& camera, double* value, double* minimum, double* maximum) {
    GenApi::INode* const node = findNode(camera);
    if (const GenApi::CIntegerPtr integer = node)
        read(integer, value, minimum, maximum);
    else if (const GenApi::CFloatPtr number = node)
        read(number, value, minimum, maximum);
}

} // namespace Exposure
