#pragma once

#include "software/conversion_filters/common/pixel_filter.h"
#include "software/conversion_filters/overlay/draw_text.h"
#include "software/conversion_filters/overlay/overlay_settings.h"

namespace Common::ConversionFilter {

/// Shows a line of text in each picture, or on a black band above or below it.
class OverlayFilter : public PixelFilter {
protected:
    OverlayFilter(OverlaySettings settings, boost::shared_ptr<GenericConversionFilter> host);

    virtual std::string overlayText(const Frame& frame) const = 0;

    DataTypeHandle outputType(const DataTypeHandle& in, const PlainPixels& pixels) override;
    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& outputType,
                        const PlainPixels& pixels) override;

private:
    bool isAt(const char* verticalLocation) const { return m_settings.vertical == verticalLocation; }
    FrameHandle withBand(const FrameHandle& in, const DataTypeHandle& outputType,
                         const PlainPixels& pixels) const;
    int column(int frameWidth, const TextMask& mask, const std::string& text);
    int row(int frameHeight, const TextMask& mask) const;

    const OverlaySettings m_settings;
    // Used to keep the text in the same position while only its digits change.
    long m_measuredCharacters = -1;
    int m_measuredWidth = 0;
};

} // namespace Common::ConversionFilter
