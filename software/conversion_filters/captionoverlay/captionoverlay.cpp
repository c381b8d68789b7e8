/*
 * Puts one fixed text into the pictures and leaves the drawing to the base class, which is
 * bypassed if the text is empty. The text and its appearance come from the host's setting values,
 * with defaults from an ini file. The text is read only in the constructor, so a different one
 * needs a new filter object.
 */
#include "software/conversion_filters/overlay/overlay_filter.h"

namespace Common::ConversionFilter {

namespace {

constexpr char fileName[] = "captionoverlay.ini";
constexpr char textName[] = "Text", section[] = "Overlay";
constexpr int maxTextLength = 64, maxOffset = 15360;

std::string defaultText() {
    return ProfileFile(fileName).readText(section, textName, "");
}

// Runs before the base class is constructed, so it can't use any members.
OverlaySettings settings(SettingValues& values) {
    OverlaySettings settings = OverlaySettings::defaults(ProfileFile(fileName), maxOffset);
    settings.read(values);
    return settings;
}

} // namespace

/// Shows the same text in every picture. If the text is empty, the pictures don't change.
class CaptionOverlay : public OverlayFilter {
public:
    CaptionOverlay(SettingValues& values, boost::shared_ptr<GenericConversionFilter> host)
        : OverlayFilter(settings(values), std::move(host)) {
        char text[SettingValues::textSize];
        // An empty text from the host is kept. The default only applies if `getString` returns
        // false.
        m_text = values.getString(textName, text) ? text : defaultText();
    }

private:
    std::string overlayText(const Frame&) const override { return m_text; }

    // Must make the same distinction as `convert`, so that the announced type matches the
    // pictures.
    DataTypeHandle outputType(const DataTypeHandle& in, const PlainPixels& pixels) override {
        return m_text.empty() ? in->clone() : OverlayFilter::outputType(in, pixels);
    }
    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& type,
                        const PlainPixels& pixels) override {
        return m_text.empty() ? nullptr : OverlayFilter::convert(in, type, pixels);
    }

    std::string m_text;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    // The name must be the one that the constructor reads.
    info->addString(textName, defaultText().c_str());
    info->setStringLimit(textName, maxTextLength);
    info->setGroup(textName, section, 0);
    OverlaySettings::defaults(Common::ProfileFile(fileName), maxOffset).declare(*info, maxOffset);
    declareEditDefaultsCommand(*info, fileName, {{section, textName, ""}});
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void*) {
    return new CaptionOverlay(*values, std::move(host));
}
