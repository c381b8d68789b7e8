/*
 * Turns the timestamp of each frame into overlay text, in a notation and with a number of digits
 * that the user selects. The settings function declares these choices with presets from an ini
 * file, and the open function builds the filter from the same presets and the selected values. The
 * constructor resolves the notation's name to a function pointer, which `overlayText` then calls
 * for each frame. The elapsed notations also need a start time, which arrives separately through
 * `reserved11`.
 */
#include "common/system/time_span.h"
#include "software/conversion_filters/overlay/overlay_filter.h"

#include <algorithm>
#include <cstdio>

namespace Common::ConversionFilter {

namespace {

constexpr char fileName[] = "tsoverlay.ini";
constexpr char formatName[] = "Format", precisionName[] = "Precision", section[] = "TimeFormat";
constexpr int noDigits = 0, defaultPrecision = 3, maxPrecision = 6, maxOffset = 4096;

/// Formats the time of a picture, or the time since the start.
using Formatter = Bastra::String (*)(Timestamp time, Timestamp start, unsigned precision);

Bastra::String elapsedSeconds(Timestamp time, Timestamp start, unsigned precision) {
    char text[64];
    // The `*` takes the number of digits from an int argument, hence the cast. A span of 12.5
    // seconds with precision 3 gives "12.500".
    std::snprintf(text, sizeof text, "%.*f", int(precision), TimeSpan(start, time).totalSeconds);
    return text;
}

// Each name selects the function at the same index in `formatters`, so a change of order must be
// made in both arrays. The assertion below compares only their lengths.
constexpr const char* formats[] = {
    "Local", "UTC", "Julian", "UTC Day-of-Year", "Elapsed (HH::MM::SS)", "Elapsed (Seconds)",
};
constexpr Formatter formatters[] = {
    [](Timestamp time, Timestamp, unsigned precision) { return time.toLocalString(precision); },
    [](Timestamp time, Timestamp, unsigned precision) { return time.toUtcString(precision); },
    [](Timestamp time, Timestamp, unsigned precision) { return time.toJulianDateString(precision); },
    [](Timestamp time, Timestamp, unsigned precision) { return time.toUtcDayOfYearString(precision); },
    [](Timestamp time, Timestamp start, unsigned precision) {
        return TimeSpan(start, time).toString(precision, false);
    },
    elapsedSeconds,
};
static_assert(std::size(formats) == std::size(formatters));

OverlaySettings settings(const ProfileFile& defaults, SettingValues& values) {
    OverlaySettings settings = OverlaySettings::defaults(defaults, maxOffset);
    settings.read(values);
    return settings;
}

int defaultDigits(const ProfileFile& defaults) {
    // A precision of 9 in the ini file becomes 6, and -2 becomes 0.
    return std::clamp(defaults.readInt(section, precisionName, defaultPrecision), noDigits, maxPrecision);
}

std::string defaultFormat(const ProfileFile& defaults) {
    return readChoice(defaults, section, formatName, formats);
}

} // namespace

/// Shows the time of each picture in the picture.
class TsOverlay : public OverlayFilter {
public:
    TsOverlay(const ProfileFile& defaults, SettingValues& values,
              boost::shared_ptr<GenericConversionFilter> host)
        : OverlayFilter(settings(defaults, values), std::move(host)) {
        const std::string format =
            getSelectionSetting(values, formatName, defaultFormat(defaults).c_str(), formats);
        // Compares the text, not the pointers, because `format` is a std::string. "Julian" is at
        // index 2 and selects `toJulianDateString`. The name must be one of `formats`, as a miss
        // would give index 6, one past the last formatter.
        m_formatter = formatters[std::ranges::find(formats, format) - std::begin(formats)];
        int precision = defaultDigits(defaults);
        values.getInteger(precisionName, &precision);
        // The conversion to unsigned comes first, so a negative value turns into a huge one and
        // ends up as 6.
        m_precision = std::min<unsigned>(unsigned(precision), maxPrecision);
    }

    // Until this is called, elapsed times count from a default-constructed Timestamp.
    void reserved11(std::uint64_t start) override { m_start = Timestamp(std::int64_t(start)); }

private:
    std::string overlayText(const Frame& frame) const override {
        return m_formatter(frame.getTimestamp(), m_start, m_precision).c_str();
    }

    Formatter m_formatter;
    unsigned m_precision;
    Timestamp m_start;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    const Common::ProfileFile defaults(fileName);
    addSelectionSetting(*info, formatName, defaultFormat(defaults).c_str(), formats);
    const int precision = defaultDigits(defaults);
    info->addInteger(precisionName, &precision);
    info->setIntegerMinimum(precisionName, &noDigits);
    info->setIntegerMaximum(precisionName, &maxPrecision);
    for (const char* name : {formatName, precisionName})
        info->setGroup(name, "Time Format", 0);
    OverlaySettings::defaults(defaults, maxOffset).declare(*info, maxOffset);
    declareEditDefaultsCommand(*info, fileName,
                               {{section, formatName, "Local"}, {section, precisionName, "3"}});
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void*) {
    return new TsOverlay(Common::ProfileFile(fileName), *values, std::move(host));
}
