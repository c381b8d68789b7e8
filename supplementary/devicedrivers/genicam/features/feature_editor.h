#pragma once

#include "supplementary/devicedrivers/genapi/editors/genapi_widget.h"
#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

/// What both pages need to know about their camera.
struct FeaturePageContext {
    GenicamCameraManager& manager;
    const GenicamCameraHandle camera;
    bool isLive = false;
    /// True if the camera was opened with read-only access.
    const bool isReadOnly = false;
};

/// Returns true if changing this feature changes the size or the format of the pictures.
bool isFormatFeature(const std::string& name);
/// Returns true if changing or executing this feature may change all features.
bool changesUserSet(const std::string& name);

/// Creates an editor for a feature. Returns null if this kind of feature can't be edited. If the editor isn't
/// valid, `GenApiWidget::problem` returns the reason.
std::unique_ptr<GenApiWidget> makeFeatureEditor(const FeaturePageContext& context, GenApi::INode* node,
                                                const QString& label, QWidget* parent);
