/*
 * Loads and saves the view settings of a camera, in a group of the configuration file for each
 * window and camera. `forEachField` and `forEachPan` are the only lists of keys, and both
 * directions run through them, so a new setting needs just one line there. They are templates so
 * that they accept the constant object in `save` as well as the changeable one in `load`.
 */
#include "application/cameras/camera_view_settings.h"

#include "application/widgets/window_configuration.h"

namespace Ostrel {

namespace {

/// Calls `field` with the key and the value of each setting.
template <typename Settings, typename Field>
void forEachField(Settings& settings, const Field& field) {
    // The keys are the stored format. If one is renamed, `load` no longer finds the old value and
    // uses the default.
    field("Auto_Fit", settings.autoFit);
    field("Zoom_Factor", settings.zoomFactor);
    field("Display_Mode", settings.displayMode);
    field("Pixel_Viewer/Base", settings.pixelBase);
    field("Pixel_Viewer/Size", settings.pixelTextSize);
    field("Pixel_Viewer/Image_Underlay", settings.imageUnderlay);
    field("Cursor_Mode", settings.cursorMode);
    field("Status_Bars_Visible", settings.statusBars);
    field("Navigation_Button_Visible", settings.navigationButtons);
    field("Zoom_Buttons_Visible", settings.zoomButtons);
    field("Record_Resolution_Visible", settings.recordResolution);
    field("Video_Format_Visible", settings.videoFormat);
    field("Bit_Depth_Visible", settings.bitDepth);
    field("Timestamp_Visible", settings.timestamp);
    field("Point_Visible", settings.mousePosition);
    field("Frame_Count_Visible", settings.frameCount);
    field("Position_Visible", settings.framePosition);
    field("Anti_Alias", settings.antiAlias);
    field("Secondary_Viewer_Visible", settings.secondaryViewer);
    field("Image_Viewer/Background_Color", settings.backgroundColor);
    field("Show_Display_Rate", settings.showDisplayRate);
    field("Show_Camera_Rate", settings.showCameraRate);
}

template <typename Settings, typename Pan>
void forEachPan(Settings& settings, const Pan& pan) {
    // Kept apart from the other fields, because a pan is optional and takes two entries in the
    // file.
    pan("Image_Viewer_Pan_Factor", settings.imageViewerPan);
    pan("Pixel_Viewer_Pan_Factor", settings.pixelViewerPan);
}

QString groupName(CameraKey camera) {
    return QString("CameraWindow_%1").arg(camera);
}

} // namespace

void CameraViewSettings::load(std::uint64_t window, CameraKey camera) {
    *this = {};
    const WindowConfiguration file(window, groupName(camera));
    // `Value` is the type of the member, so each entry is converted to what its member holds.
    // Members without an entry keep the default assigned above.
    forEachField(*this, [&]<typename Value>(const char* key, Value& value) {
        if (file.contains(key))
            value = file.value(key).template value<Value>();
    });
    forEachPan(*this, [&](const QString& group, Pan& pan) {
        // Half a position is useless, so the pan stays unset unless both entries exist.
        if (file.contains(group + "/Horizontal") && file.contains(group + "/Vertical"))
            pan = {file.value(group + "/Horizontal").toInt(), file.value(group + "/Vertical").toInt()};
    });
    // The file may be damaged.
    if (pixelBase != 2 && pixelBase != 16)
        pixelBase = 10;
}

void CameraViewSettings::save(std::uint64_t window, CameraKey camera) const {
    WindowConfiguration file(window, groupName(camera));
    // Old entries must go first. A pan that isn't set writes nothing below, so its entries from an
    // earlier save would otherwise be loaded again.
    file.remove({});
    forEachField(*this, [&](const char* key, const auto& value) { file.setValue(key, value); });
    forEachPan(*this, [&](const QString& group, const Pan& pan) {
        if (!pan)
            return;
        file.setValue(group + "/Horizontal", pan->first);
        file.setValue(group + "/Vertical", pan->second);
    });
}

} // namespace Ostrel
