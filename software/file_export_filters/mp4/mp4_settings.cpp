/*
 * Supplies the defaults and the lists of choices for the MP4 settings, and sorts codecs into
 * families by their names. The codec texts double as stored values and as input for the family
 * checks, so changing one can leave stored settings without a matching entry or move a codec out
 * of its family.
 */
#include "software/file_export_filters/mp4/mp4_settings.h"

namespace Mp4Settings {

// Defaults for the list settings have to match an entry letter for letter, such as MPEG-4 in
// codecs() or veryfast in speeds(). The target of 100000 stands for 100000 * 1024 = 102,400,000
// bits per second.
QList<ExportSettingsStore::Setting> all() {
    return {{frameRate, 30.0},
            {targetBitRate, 100000},
            {maximumBitRate, 200000},
            {useBitRate, false},
            {codec, "MPEG-4"},
            {quality, 15},
            {speed, "veryfast"},
            {setSpeed, true},
            {setProfile, true},
            {profile, "high"},
            {level, 0},
            {useGroups, true},
            {encoderLevel, "Auto"},
            {pixelFormat, "Automatic Color"},
            {vc3Profile, "Automatic"}};
}

const QStringList& codecs() {
    // Built on the first call and kept until the program ends, so callers may hold on to the
    // reference.
    static const QStringList list{"No Compression",
                                  "H.264 (using x264)",
                                  "H.264 (using Intel Quick Sync)",
                                  "H.265 (using Intel Quick Sync)",
                                  "H.264 (using NVIDIA)",
                                  "H.265 (using NVIDIA)",
                                  "MPEG-4",
                                  "FFV1",
                                  "SMPTE VC-3"};
    return list;
}

const QStringList& speeds() {
    // These are x264's preset names, from the fastest to the slowest; its placebo is left out.
    static const QStringList list{"ultrafast", "superfast", "veryfast", "faster",  "fast",
                                  "medium",    "slow",      "slower",   "veryslow"};
    return list;
}

const QStringList& profiles() {
    static const QStringList list{"baseline", "main", "high", "high10", "high422", "high444"};
    return list;
}

const QStringList& pixelFormats() {
    static const QStringList list{"Automatic Color", "8 Bit Grayscale", "16 Bit Grayscale"};
    return list;
}

const QStringList& encoderLevels() {
    static const QStringList list{"Auto", "1.0", "1.1", "1.2", "1.3", "2.0", "2.1", "2.2", "3.0",
                                  "3.1",  "3.2", "4.0", "4.1", "4.2", "5.0", "5.1", "5.2"};
    return list;
}

const QStringList& vc3Profiles() {
    // The 1080p entries come before the 720p ones, each with falling frame rates. Within one rate
    // the numbers fall too, and an entry with an x precedes the plain one of the same number.
    static const QStringList list{
        "Automatic",        "440x @1080p60",   "440 @1080p60",      "290 @1080p60",      "90 @1080p60",
        "440x @1080p59.94", "440 @1080p59.94", "290 @1080p59.94",   "90 @1080p59.94",    "365x @1080p50",
        "365 @1080p50",     "240 @1080p50",    "75 @1080p50",       "440x @1080p29.97",  "220 @1080p29.97",
        "145 @1080p29.97",  "45 @1080p29.97",  "365x @1080p25",     "185x @1080p25",     "185 @1080p25",
        "120 @1080p25",     "36 @1080p25",     "350x @1080p24",     "175x @1080p24",     "175 @1080p24",
        "115 @1080p24",     "36 @1080p24",     "350x @1080p23.976", "175x @1080p23.976", "175 @1080p23.976",
        "115 @1080p23.976", "36 @1080p23.976", "220x @720p59.94",   "220 @720p59.94",    "145 @720p59.94",
        "110 @720p29.97",   "75 @720p29.97",   "90x @720p25",       "90 @720p25",        "60 @720p25",
        "90x @720p23.976",  "90 @720p23.976",  "60 @720p23.976"};
    return list;
}

bool isQuickSyncCodec(const QString& codec) {
    return codec.contains("Intel Quick Sync");
}
bool isNvidiaCodec(const QString& codec) {
    return codec.contains("NVIDIA");
}
bool isVc3Codec(const QString& codec) {
    return codec.contains("SMPTE VC-3");
}
bool isFfv1Codec(const QString& codec) {
    return codec.contains("FFV1");
}
// Overlaps with the hardware checks: H.264 (using NVIDIA) satisfies both this and isNvidiaCodec(),
// so a match here doesn't mean that x264 is used.
bool isH264Codec(const QString& codec) {
    return codec.startsWith("H.264");
}
bool isH265Codec(const QString& codec) {
    return codec.startsWith("H.265");
}

} // namespace Mp4Settings
