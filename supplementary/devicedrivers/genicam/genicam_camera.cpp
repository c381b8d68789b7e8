#include "supplementary/devicedrivers/genicam/genicam_camera.h"

#include "supplementary/devicedrivers/genicam/genicam_stream.h"

#include <string>
#include <thread>

using namespace GenApi;

namespace {

template <typename Interface>
const CPointer<Interface>& existing(const CPointer<Interface>& node) {
    if (!node)
        throw GenICam_3_1::AccessException("The camera doesn't have this feature.");
    return node;
}

/// Returns the value of a feature that every camera should have, or 0 if this camera doesn't have it.
template <typename Interface, typename Value>
std::int64_t standardValue(const GenicamCamera& camera, const char* name, Value value) {
    const NodeMap* nodes = camera.nodeMap();
    const CPointer<Interface> node = nodes ? nodes->GetNode(name) : nullptr;
    return node ? (camera.*value)(node) : 0;
}

/// Returns an empty string if there is no entry for the current value.
std::string symbolicOf(const CEnumerationPtr& node) {
    const IEnumEntry* const entry = node->GetEntry(node->GetIntValue());
    return entry ? entry->GetSymbolic() : std::string();
}

} // namespace

GenicamCamera::~GenicamCamera() = default;

std::int64_t GenicamCamera::width() const {
    return standardValue<IInteger>(*this, "Width", &GenicamCamera::getIntegerValue);
}

std::int64_t GenicamCamera::height() const {
    return standardValue<IInteger>(*this, "Height", &GenicamCamera::getIntegerValue);
}

std::int64_t GenicamCamera::pixelFormat() const {
    return standardValue<IEnumeration>(*this, "PixelFormat", &GenicamCamera::getEnumerationIntValue);
}

// Features

bool GenicamCamera::executeCommand(const CCommandPtr& node) const {
    if (existing(node).node()->GetName() == "UserSetSave") {
        const CEnumerationPtr selector = nodeMap()->GetNode("UserSetSelector");
        if (selector && symbolicOf(selector) == "Default")
            return false;
    }
    node->Execute();
    return true;
}

bool GenicamCamera::isCommandDone(const CCommandPtr& node) const {
    return existing(node)->IsDone();
}

std::int64_t GenicamCamera::getIntegerValue(const CIntegerPtr& node) const {
    return existing(node)->GetValue();
}

std::int64_t GenicamCamera::getEnumerationIntValue(const CEnumerationPtr& node) const {
    return existing(node)->GetIntValue();
}

void GenicamCamera::setEnumerationIntValue(const CEnumerationPtr& node, std::int64_t value) const {
    existing(node)->SetIntValue(value);
}

// Acquisition

void GenicamCamera::setTLParamsLocked(bool isLocked) const {
    INode* const lock = nodeMap()->GetNode("TLParamsLocked");
    if (const CIntegerPtr number = lock)
        number->SetValue(isLocked);
    else if (const CBooleanPtr flag = lock)
        flag->SetValue(isLocked);
}

bool GenicamCamera::areTLParamsLocked() const {
    INode* const lock = nodeMap()->GetNode("TLParamsLocked");
    if (const CIntegerPtr number = lock)
        return number->GetValue() != 0;
    const CBooleanPtr flag = lock;
    return flag && flag->GetValue();
}

void GenicamCamera::endSending(std::chrono::milliseconds timeout) const {
    constexpr std::chrono::milliseconds pause{100};
    const auto end = std::chrono::steady_clock::now() + timeout;
    try {
        const CCommandPtr stop = nodeMap()->GetNode("AcquisitionStop");
        executeCommand(stop);
        while (std::chrono::steady_clock::now() < end && !isCommandDone(stop))
            std::this_thread::sleep_for(pause);
    } catch (const std::exception&) {
        // The camera has already stopped, or it is disconnected.
    }
    try {
        // This usually works without the camera, because most descriptions contain this value themselves.
        setTLParamsLocked(false);
    } catch (const std::exception&) {
        // If the camera is disconnected, it is set up again when it is back.
    }
}

void GenicamCamera::warnIfNotContinuous() const {
    try {
        const CEnumerationPtr mode = nodeMap()->GetNode("AcquisitionMode");
        const std::string name = mode ? symbolicOf(mode) : "";
        if (name == "SingleFrame" || name == "MultiFrame")
            stream()->sendLogMessage(
                CameraServices::Warning, "The camera will stop by itself.",
                QString("Its \"Acquisition Mode\" is \"%1\". With \"Continuous\", on the "
                        "page \"Advanced\", it sends pictures without end.")
                    .arg(name.c_str()));
    } catch (const std::exception&) {
        // The camera may send pictures nevertheless.
    }
}
