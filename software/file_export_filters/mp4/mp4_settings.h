#pragma once

#include "software/file_export_filters/common_qt/export_settings_store.h"

#include <QStringList>

/// The settings for the MP4 format. The filter stores them in an `ExportSettingsStore`, and its form edits
/// them.
namespace Mp4Settings {

// The names of the settings, as users see them and as they are stored.
inline constexpr char frameRate[] = "Frame Rate";          ///< per second; 0: as the frames were taken
inline constexpr char targetBitRate[] = "Target Bit Rate"; ///< in units of 1024 bits per second
inline constexpr char maximumBitRate[] = "Maximum Bit Rate";
inline constexpr char useBitRate[] = "Use Bitrate to Set Quality";
inline constexpr char codec[] = "Compression Codec";
inline constexpr char quality[] = "Compression Quality"; ///< 1 is the best, 51 the worst
inline constexpr char speed[] = "Compression Speed";
inline constexpr char setSpeed[] = "Set Compression Speed";
inline constexpr char setProfile[] = "Set Compression Profile";
inline constexpr char profile[] = "Compression Profile";
inline constexpr char level[] = "Compression Level"; ///< not used, but still part of what is stored
inline constexpr char useGroups[] = "Use Group of Pictures";
inline constexpr char encoderLevel[] = "Encoder Level";
inline constexpr char pixelFormat[] = "Set Pixel Format";
inline constexpr char vc3Profile[] = "SMPTE VC3 Profile";

/// Returns all settings with their defaults, in the order in which they are stored.
QList<ExportSettingsStore::Setting> all();

struct Range {
    int minimum, maximum;
};
inline constexpr Range frameRates{0, 1000000000}, bitRates{0, 1000000}, qualities{1, 51};

// The choices in the lists. The settings contain the texts.
const QStringList& codecs();
const QStringList& speeds();
const QStringList& profiles();
const QStringList& pixelFormats();
const QStringList& encoderLevels();
const QStringList& vc3Profiles();

// Derived from the name of the codec.
bool isQuickSyncCodec(const QString& codec);
bool isNvidiaCodec(const QString& codec);
bool isVc3Codec(const QString& codec);
bool isFfv1Codec(const QString& codec);
bool isH264Codec(const QString& codec);
bool isH265Codec(const QString& codec);

} // namespace Mp4Settings
