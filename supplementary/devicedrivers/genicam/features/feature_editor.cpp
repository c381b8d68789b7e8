#include "supplementary/devicedrivers/genicam/features/feature_editor.h"

#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"
#include "supplementary/devicedrivers/genicam/pixel_formats.h"

#include <set>

using namespace GenApi;

bool isFormatFeature(const std::string& name) {
    static const std::set<std::string> names{
        "Width", "Height", "PixelFormat", "SensorDigitizationTaps", "BinningHorizontal", "BinningVertical"};
    return names.contains(name);
}

bool changesUserSet(const std::string& name) {
    return name == "UserSetLoad" || name == "UserSetDefaultSelector" || name == "UserSetDefault";
}

namespace {

bool isEditableWhileLive(const std::string& name) {
    static const std::set<std::string> names{"Width",
                                             "Height",
                                             "PixelFormat",
                                             "BinningHorizontal",
                                             "BinningVertical",
                                             "UserSetDefault",
                                             "UserSetDefaultSelector",
                                             "UserSetSelector",
                                             "UserSetLoad",
                                             "UserSetSave",
                                             "DeviceLinkThroughputLimitMode",
                                             "DeviceLinkThroughputLimit"};
    return !names.contains(name);
}

std::unique_ptr<GenApiWidget> makeEditor(INode* node, const GenApiWidgetOptions& options, QWidget* parent) {
    switch (node->GetPrincipalInterfaceType()) {
    case intfIInteger:
        return std::make_unique<GenApiIntControl>(node, options, parent);
    case intfIFloat:
        return std::make_unique<GenApiFloatControl>(node, options, parent);
    case intfIString:
        return std::make_unique<GenApiStringControl>(node, options, parent);
    case intfIEnumeration:
        return std::make_unique<GenApiEnumerationControl>(
            node, options, parent,
            node->GetName() == "PixelFormat" ? supportedPixelFormats() : QVector<std::int64_t>());
    case intfIBoolean:
        return std::make_unique<GenApiBoolControl>(node, options, parent);
    case intfICommand:
        return std::make_unique<GenApiCommandControl>(node, options, parent);
    default:
        return nullptr;
    }
}

} // namespace

std::unique_ptr<GenApiWidget> makeFeatureEditor(const FeaturePageContext& context, INode* node,
                                                const QString& label, QWidget* parent) {
    const GenApiWidgetOptions options{.camera = context.camera,
                                      .label = label,
                                      .isReadOnly = context.camera->isReadOnly(),
                                      .isEditableWhileLive = isEditableWhileLive(node->GetName())};
    std::unique_ptr<GenApiWidget> editor;
    // Try this several times, because a value and its limits may not match while the camera is changing them.
    for (int attempt = 0; attempt < 3; ++attempt) {
        node->InvalidateNode();
        editor = makeEditor(node, options, parent);
        if (!editor || editor->isValid() || !editor->hasCameraResponded())
            break;
    }
    if (editor && editor->isValid())
        editor->setCameraLive(context.isLive);
    return editor;
}
