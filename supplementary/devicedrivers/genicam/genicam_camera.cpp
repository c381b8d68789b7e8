#include "supplementary/devicedrivers/genicam/genicam_camera.h"

using namespace GenApi;

namespace {

template <typename Interface>
const CPointer<Interface>& existing(const CPointer<Interface>& node) {
    if (!node)
        throw GenICam_3_1::AccessException("The camera doesn't have this feature.");
    return node;
}

/// A feature that every camera should have: 0 when this one lacks it.
template <typename Interface, typename Value>
std::int64_t standardValue(const GenicamCamera& camera, const char* name, Value value) {
    const NodeMap* nodes = camera.nodeMap();
    const CPointer<Interface> node = nodes ? nodes->GetNode(name) : nullptr;
    return node ? (camera.*value)(node) : 0;
}

IEnumEntry* currentEntry(const CEnumerationPtr& node) {
    return existing(node)->GetEntry(node->GetIntValue());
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

// Nodes and commands

bool GenicamCamera::executeCommand(const CCommandPtr& node) const {
    if (existing(node).node()->GetName() == "UserSetSave") {
        const CEnumerationPtr selector = nodeMap()->GetNode("UserSetSelector");
        if (selector && getEnumerationSymbolic(selector) == "Default")
            return false;
    }
    node->Execute();
    return true;
}

bool GenicamCamera::isCommandDone(const CCommandPtr& node) const {
    return existing(node)->IsDone();
}

bool GenicamCamera::isNodeReadable(const INode* node) const {
    return IsReadable(node);
}

bool GenicamCamera::isNodeWritable(const INode* node) const {
    return IsWritable(node);
}

QString GenicamCamera::getNodeToolTip(const INode* node) const {
    return node ? QString::fromStdString(node->GetToolTip()) : QString();
}

// Values

bool GenicamCamera::getBooleanValue(const CBooleanPtr& node) const {
    return existing(node)->GetValue();
}
void GenicamCamera::setBooleanValue(const CBooleanPtr& node, bool value) const {
    existing(node)->SetValue(value);
}

std::int64_t GenicamCamera::getIntegerValue(const CIntegerPtr& node) const {
    return existing(node)->GetValue();
}
std::int64_t GenicamCamera::getIntegerMin(const CIntegerPtr& node) const {
    return existing(node)->GetMin();
}
std::int64_t GenicamCamera::getIntegerMax(const CIntegerPtr& node) const {
    return existing(node)->GetMax();
}
std::int64_t GenicamCamera::getIntegerIncrement(const CIntegerPtr& node) const {
    return existing(node)->GetInc();
}
ERepresentation GenicamCamera::getIntegerRepresentation(const CIntegerPtr& node) const {
    return existing(node)->GetRepresentation();
}
QString GenicamCamera::getIntegerUnit(const CIntegerPtr& node) const {
    return QString::fromStdString(existing(node)->GetUnit());
}
void GenicamCamera::setIntegerValue(const CIntegerPtr& node, std::int64_t value) const {
    existing(node)->SetValue(value);
}

double GenicamCamera::getFloatValue(const CFloatPtr& node) const {
    return existing(node)->GetValue();
}
double GenicamCamera::getFloatMin(const CFloatPtr& node) const {
    return existing(node)->GetMin();
}
double GenicamCamera::getFloatMax(const CFloatPtr& node) const {
    return existing(node)->GetMax();
}
std::int64_t GenicamCamera::getFloatDisplayPrecision(const CFloatPtr& node) const {
    return existing(node)->GetDisplayPrecision();
}
QString GenicamCamera::getFloatUnit(const CFloatPtr& node) const {
    return QString::fromStdString(existing(node)->GetUnit());
}
void GenicamCamera::setFloatValue(const CFloatPtr& node, double value) const {
    existing(node)->SetValue(value);
}

QString GenicamCamera::getStringValue(const CStringPtr& node) const {
    return QString::fromStdString(existing(node)->ToString());
}
void GenicamCamera::setStringValue(const CStringPtr& node, const QString& value) const {
    existing(node)->SetValue(value.toStdString());
}

// Enumerations

std::int64_t GenicamCamera::getEnumerationIntValue(const CEnumerationPtr& node) const {
    return existing(node)->GetIntValue();
}

QString GenicamCamera::getEnumerationSymbolic(const CEnumerationPtr& node) const {
    const IEnumEntry* entry = currentEntry(node);
    return entry ? QString::fromStdString(entry->GetSymbolic()) : QString();
}

std::int64_t GenicamCamera::getEnumerationEntryValue(const CEnumerationPtr& node,
                                                     const QString& symbolic) const {
    const IEnumEntry* entry = existing(node)->GetEntryByName(symbolic.toStdString());
    if (!entry)
        throw GenICam_3_1::OutOfRangeException(
            QString("\"%1\" has no entry \"%2\".")
                .arg(QString::fromStdString(node.node()->GetDisplayName()), symbolic)
                .toStdString());
    return entry->GetValue();
}

void GenicamCamera::setEnumerationIntValue(const CEnumerationPtr& node, std::int64_t value) const {
    existing(node)->SetIntValue(value);
}

bool GenicamCamera::listEnumerationEntries(const CEnumerationPtr& node,
                                           const QVector<std::int64_t>& supported,
                                           EnumerationEntries& entries) const {
    try {
        entries = listEntries(*existing(node).operator->(), supported);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}
