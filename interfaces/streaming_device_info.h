#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

/// The text in `description` if `dataKind` is `PackedVideo`.
inline constexpr char packedVideoDescription[] = "Packed Video";

/// Describes the frames that a camera driver delivers or a compression filter receives. The block is also
/// stored with each camera's settings and in recordings, so its layout must not change: little-endian,
/// without padding, strings in zero-terminated UTF-16.
#pragma pack(push, 1)
struct StreamingDeviceInfo {
    static constexpr std::uint32_t blockSize = 45056;
    static constexpr std::size_t configSize = 4096;
    static constexpr std::uint64_t validExtension = 0x45eb9ccce359b49f;

    enum Kind : std::uint32_t { Nothing = 0, PackedVideo = 1, Video = 2 };
    enum ColorModel : std::uint32_t { Monochrome = 0, Rgb = 1, ColorRaw = 2 };

    std::uint32_t size;
    std::uint32_t frameSize;
    std::uint32_t dataKind;
    char16_t description[64];
    std::uint32_t reserved140;
    std::uint32_t colorModel;
    std::uint32_t width;
    std::uint32_t height;
    /// For packed video, the number of bits per pixel.
    std::uint32_t bytesPerPixel;
    std::uint32_t reserved160;
    std::uint32_t bitsPerPixel;
    std::uint32_t rowPadding;
    std::uint32_t redBits;
    std::uint32_t greenBits;
    std::uint32_t blueBits;
    std::uint32_t redShift;
    std::uint32_t greenShift;
    std::uint32_t blueShift;
    /// The next three fields are valid only if this is `validExtension`.
    std::uint64_t extensionTag;
    std::uint32_t videoFormat;
    std::uint32_t packType;
    /// Display names of the conversion filters that the driver's frames need, in UTF-8 and separated by ",".
    /// They are part of the camera's default conversion.
    char conversionFilters[256];
    std::uint8_t reserved468[3772];
    char16_t entry1Module[260];
    std::uint8_t entry1Settings[4096];
    std::uint32_t entry1Present;
    char16_t entry2Module[260];
    std::uint8_t entry2Settings[4096];
    std::uint32_t entry2Present;
    std::uint8_t reserved13480[4104];
    char16_t compressionModule[260];
    std::uint8_t compressionConfig[configSize];
    std::uint32_t compressionPresent;
    char16_t viewerModule[260];
    std::uint8_t reserved22724[17064];
    /// The host's copy of the driver's configuration. The host never passes it to a driver in this field.
    std::uint8_t hostConfigCopy[configSize];
    std::uint32_t hostConfigValid;
    std::uint8_t reserved43888[1168];
};

/// Describes the record buffers that a driver without `sdRecordFrameEx` fills in turn.
struct PingPongInfo {
    std::uint32_t structSize;
    std::uint32_t bufferCount;
    /// If this isn't 0, the driver allocates the buffers, and the host only provides the table for their
    /// addresses.
    std::uint32_t driverAllocates;
    std::uint32_t reserved;
};
#pragma pack(pop)

/// Returns a string from a block. It ends at the terminating zero or, if a module didn't write one, at the
/// end of the field.
template <typename Char, std::size_t size>
std::basic_string_view<Char> blockText(const Char (&text)[size]) {
    const std::basic_string_view<Char> whole(text, size);
    return whole.substr(0, whole.find(Char(0)));
}

static_assert(sizeof(StreamingDeviceInfo) == StreamingDeviceInfo::blockSize);
static_assert(offsetof(StreamingDeviceInfo, colorModel) == 144);
static_assert(offsetof(StreamingDeviceInfo, extensionTag) == 196);
static_assert(offsetof(StreamingDeviceInfo, entry1Module) == 4240);
static_assert(offsetof(StreamingDeviceInfo, entry2Module) == 8860);
static_assert(offsetof(StreamingDeviceInfo, compressionModule) == 17584);
static_assert(offsetof(StreamingDeviceInfo, viewerModule) == 22204);
static_assert(offsetof(StreamingDeviceInfo, hostConfigCopy) == 39788);
static_assert(offsetof(StreamingDeviceInfo, hostConfigValid) == 43884);
static_assert(sizeof(PingPongInfo) == 16);
