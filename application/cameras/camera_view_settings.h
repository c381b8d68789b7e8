#pragma once

#include "application/engine/hosting/camera_services.h"

#include <QColor>

#include <optional>
#include <utility>

namespace Ostrel {

/// How one camera window looks, as stored in the configuration file.
struct CameraViewSettings {
    enum DisplayMode : unsigned { Image = 0, PixelValues = 1, Histogram = 2, Waterfall = 3 };
    enum CursorMode : unsigned { Scroll = 0, ZoomSelect = 1 };
    using Pan = std::optional<std::pair<int, int>>;

    bool autoFit = false;
    double zoomFactor = 1;
    Pan imageViewerPan;
    Pan pixelViewerPan;
    unsigned displayMode = Image;
    unsigned pixelBase = 10;
    unsigned pixelTextSize = 1;
    bool imageUnderlay = true;
    unsigned cursorMode = Scroll;
    bool statusBars = true;
    bool navigationButtons = true;
    bool zoomButtons = true;
    bool recordResolution = true;
    bool videoFormat = false;
    bool bitDepth = false;
    bool timestamp = true;
    bool mousePosition = true;
    bool frameCount = true;
    bool framePosition = true;
    bool antiAlias = false;
    bool secondaryViewer = false;
    QColor backgroundColor = Qt::black;
    bool showDisplayRate = false;
    bool showCameraRate = true;

    bool operator==(const CameraViewSettings&) const = default;

    /// Loads the settings. Values that are missing in the file are set to their defaults.
    void load(std::uint64_t window, CameraKey camera);
    void save(std::uint64_t window, CameraKey camera) const;
};

} // namespace Ostrel
