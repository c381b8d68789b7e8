#pragma once

#include "supplementary/devicedrivers/genapi/editors/genapi_widget.h"
#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

/// What both pages know of their camera.
struct FeaturePageContext {
    GenicamCameraManager& manager;
    const GenicamCameraHandle camera;
    bool isLive = false;
    /// Opened so.
    const bool isReadOnly = false;
};

/// Another value changes the pictures' size or format.
bool isFormatFeature(const std::string& name);
/// Another value, or having done it, may change every feature.
bool changesUserSet(const std::string& name);

/// By the kind of the feature. Null: it has no editor. An editor that isn't valid tells what went wrong.
std::unique_ptr<GenApiWidget> makeFeatureEditor(const FeaturePageContext& context, GenApi::INode* node,
                                                const QString& label, QWidget* parent);
