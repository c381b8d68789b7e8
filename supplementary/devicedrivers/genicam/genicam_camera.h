#pragma once

#include "supplementary/devicedrivers/genapi/enumeration_entries.h"
#include "supplementary/devicedrivers/genapi/node_map.h"

#include <QObject>

#include <cstdint>
#include <memory>

class GenicamStream;

/// One connected camera: its features and its stream. All that asks the camera raises the exceptions of
/// genapi/exceptions.h, so that a refusal can be told. `width`, `height` and `pixelFormat` are 0 where the
/// camera has no such feature.
class GenicamCamera : public QObject {
    Q_OBJECT

public:
    ~GenicamCamera() override;

    virtual std::int64_t width() const;
    virtual std::int64_t height() const;
    /// As the pixel format naming convention numbers it.
    virtual std::int64_t pixelFormat() const;

    /// Null until the camera's description is loaded.
    virtual GenApi::NodeMap* nodeMap() const = 0;
    virtual std::shared_ptr<GenicamStream> stream() const = 0;
    /// Ends what waits for the camera.
    virtual bool releaseDevice(bool abort) = 0;
    virtual bool isGrabbing() const { return false; }
    virtual double millisecondsSinceLastFrame() const { return 0; }
    virtual bool isReadOnly() const { return false; }
    virtual bool supportsMulticast() const { return false; }

    // Its features. Values come from the cache where the description allows that, and are checked
    // when they are written.

    /// False, and nothing is done: the default user set is never overwritten.
    virtual bool executeCommand(const GenApi::CCommandPtr& node) const;
    bool isCommandDone(const GenApi::CCommandPtr& node) const;
    bool isNodeReadable(const GenApi::INode* node) const;
    bool isNodeWritable(const GenApi::INode* node) const;
    QString getNodeToolTip(const GenApi::INode* node) const;

    bool getBooleanValue(const GenApi::CBooleanPtr& node) const;
    void setBooleanValue(const GenApi::CBooleanPtr& node, bool value) const;

    std::int64_t getIntegerValue(const GenApi::CIntegerPtr& node) const;
    std::int64_t getIntegerMin(const GenApi::CIntegerPtr& node) const;
    std::int64_t getIntegerMax(const GenApi::CIntegerPtr& node) const;
    std::int64_t getIntegerIncrement(const GenApi::CIntegerPtr& node) const;
    GenApi::ERepresentation getIntegerRepresentation(const GenApi::CIntegerPtr& node) const;
    QString getIntegerUnit(const GenApi::CIntegerPtr& node) const;
    void setIntegerValue(const GenApi::CIntegerPtr& node, std::int64_t value) const;

    double getFloatValue(const GenApi::CFloatPtr& node) const;
    double getFloatMin(const GenApi::CFloatPtr& node) const;
    double getFloatMax(const GenApi::CFloatPtr& node) const;
    std::int64_t getFloatDisplayPrecision(const GenApi::CFloatPtr& node) const;
    QString getFloatUnit(const GenApi::CFloatPtr& node) const;
    void setFloatValue(const GenApi::CFloatPtr& node, double value) const;

    QString getStringValue(const GenApi::CStringPtr& node) const;
    void setStringValue(const GenApi::CStringPtr& node, const QString& value) const;

    std::int64_t getEnumerationIntValue(const GenApi::CEnumerationPtr& node) const;
    /// Empty: the value has no entry.
    QString getEnumerationSymbolic(const GenApi::CEnumerationPtr& node) const;
    std::int64_t getEnumerationEntryValue(const GenApi::CEnumerationPtr& node, const QString& symbolic) const;
    void setEnumerationIntValue(const GenApi::CEnumerationPtr& node, std::int64_t value) const;

    using EnumerationEntries = GenApi::EnumerationEntries;
    /// The available ones. Where supported values are given, the others' texts say so. False: the
    /// camera can't tell.
    bool listEnumerationEntries(const GenApi::CEnumerationPtr& node, const QVector<std::int64_t>& supported,
                                EnumerationEntries& entries) const;
};
