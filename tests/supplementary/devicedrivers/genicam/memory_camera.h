#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera.h"

/// A camera that has features, but sends no pictures.
class MemoryCamera : public GenicamCamera {
public:
    explicit MemoryCamera(std::unique_ptr<GenApi::NodeMap> nodes) : m_nodes(std::move(nodes)) {}

    GenApi::NodeMap* nodeMap() const override { return m_nodes.get(); }
    std::shared_ptr<GenicamStream> stream() const override { return {}; }
    bool releaseDevice(bool) override { return true; }
    bool prepareRecord(void**, int, int) override { return false; }
    bool prepareRecordEx(const Common::DataTypeHandle&) override { return false; }
    void stopAcquisition() override {}

private:
    const std::unique_ptr<GenApi::NodeMap> m_nodes;
};
