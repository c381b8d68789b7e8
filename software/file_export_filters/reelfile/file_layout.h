#pragma once

#include "interfaces/streaming_device_info.h"

#include <cstddef>
#include <cstdint>

/// The bytes of a recording, which is a single file for all cameras. All data is little-endian and packed.
/// Strings are zero-terminated UTF-16. Offsets are relative to the beginning of the file. Times are ticks of
/// 100 ns since 1601, in UTC. Every block begins at a multiple of `blockUnit` and fills complete units:
///
///     HeaderArea                   written first, and again as the last step of closing; see `endOfData`
///     MovieBlock, SceneBlock
///     DeviceDescriptionBlock...    three cameras in each
///     FrameBlock...                frames of all streams, in the order of their arrival; the full index
///                                  table of a stream comes after the frame that filled it
///     FrameBlock...                the remaining index tables
///     MasterIndexHead...           the tables of all streams
///     StreamEntry...               one per stream
///     MarkerArea                   only if the recording ever had event markers
///
/// Fields that no code sets are written with exactly the values given here, even if nothing reads them.
namespace FileLayout {

inline constexpr std::uint64_t blockUnit = 4096;
inline constexpr std::uint64_t allOnes = ~0ULL;

constexpr std::uint64_t roundUp(std::uint64_t size) {
    return (size + blockUnit - 1) / blockUnit * blockUnit;
}

#pragma pack(push, 1)

// Headers

struct BlockHead {
    std::uint64_t tag;
    std::uint32_t size = 8192;
    std::uint64_t offset;
    std::uint64_t reserved = 0;
};

struct VLFileHeader {
    static constexpr std::uint64_t validTag = 0x5bf634fa17a8aa33;

    std::uint64_t tag = validTag;
    std::uint32_t size = 8192;
    /// The end of the last `StreamEntry`, or 0 until the recording is closed.
    std::uint64_t endOfData = 0;
    /// Identifies the computer that is writing the recording. 0 once it is closed, and always 0 in recordings
    /// by earlier versions.
    std::uint64_t writer = 0;
    std::uint32_t reserved1C = 0;
    std::uint32_t constants20[2] = {1, 1};
    std::uint64_t movieBlock = 0;
    std::uint32_t reserved30 = 0;
    char16_t movieName[256] = u"Movie";
    std::uint32_t constant234 = 1;
    std::uint64_t constants238[2] = {1, 0x4000};
    std::uint32_t constant248 = 1;
    std::uint32_t streamCount = 0;
    std::uint32_t streamCountAgain = 0;
    std::uint64_t firstDescriptionBlock = 0;
    std::uint64_t reserved25C = 0;
    std::uint32_t constants264[2] = {0, 1};
    std::uint64_t constant26C = 0x2000;
    std::uint32_t constant274 = 1;
    std::uint64_t libraryTag = 0x1eae8986d8378be9;
    std::uint64_t librarySize = 564;
    std::uint8_t reserved288[24] = {};
    std::uint64_t constant2A0 = 1;
    std::uint32_t constant2A8 = 48;
    std::uint8_t reserved2AC[512] = {};
    char16_t devicePattern[256] = u"<Movie Name>_<Scene Name>_<Device Name>";
    char16_t scenePattern[256] = u"<Movie Name>_<Scene Name>";
    std::uint8_t reserved8AC[4620] = {};
    std::uint32_t streamCountPlus1 = 0;
    std::uint32_t constant1ABC = 400;
    std::uint8_t reserved1AC0[1344] = {};
};
static_assert(sizeof(VLFileHeader) == 8192);
static_assert(offsetof(VLFileHeader, endOfData) == 0x00C);
static_assert(offsetof(VLFileHeader, writer) == 0x014);
static_assert(offsetof(VLFileHeader, movieBlock) == 0x028);
static_assert(offsetof(VLFileHeader, streamCount) == 0x24C);
static_assert(offsetof(VLFileHeader, firstDescriptionBlock) == 0x254);
static_assert(offsetof(VLFileHeader, libraryTag) == 0x278);
static_assert(offsetof(VLFileHeader, constant2A0) == 0x2A0);
static_assert(offsetof(VLFileHeader, devicePattern) == 0x4AC);
static_assert(offsetof(VLFileHeader, scenePattern) == 0x6AC);
static_assert(offsetof(VLFileHeader, streamCountPlus1) == 0x1AB8);

inline constexpr std::uint64_t movieTag = 0x5349b766a08f9cda;
inline constexpr std::uint64_t sceneTag = 0x23ad8c6b8b66d18e;

/// A header block without content.
struct EmptyBlock {
    BlockHead head;
    std::uint8_t reserved[8164] = {};
};

/// The first part of the file.
struct HeaderArea {
    VLFileHeader file;
    EmptyBlock block1{{.tag = 0x2c7ddac433d4d70c, .offset = 0x2000}};
    EmptyBlock movie{{.tag = movieTag, .offset = 0x4000}};
    EmptyBlock scene{{.tag = sceneTag, .offset = 0x6000}};
};
static_assert(sizeof(HeaderArea) == 0x8000);

struct MovieRecord {
    std::uint64_t tag = 0x2f213858be6e2269;
    std::uint32_t size = 1596;
    std::uint64_t reserved00C = 0;
    char16_t movieName[256] = u"Movie1";
    char16_t sceneName[256] = u"Scene";
    std::uint32_t constants414[4] = {1, 1, 1, 1};
    std::uint64_t sceneBlock = 0;
    std::uint64_t constants42C[2] = {0, 0x6000};
    std::uint8_t reserved43C[512] = {};
};
static_assert(sizeof(MovieRecord) == 1596);
static_assert(offsetof(MovieRecord, sceneBlock) == 0x424);

struct MovieBlock {
    static constexpr std::uint64_t offset = sizeof(HeaderArea);

    BlockHead head{.tag = movieTag, .offset = offset};
    MovieRecord record;
    std::uint8_t reserved[6568] = {};
};
static_assert(sizeof(MovieBlock) == 8192);

/// Describes the whole recording.
struct DeviceRecord {
    std::uint64_t tag = 0x3bf6d246c5e51a71;
    std::uint32_t size = 1136;
    char16_t name[256] = {};
    std::uint64_t firstTime = 0;
    std::uint64_t lastTime = 0;
    std::uint64_t framesBegin = 0;
    std::uint64_t framesEnd = 0;
    std::uint32_t streamCount = 0;
    std::uint64_t firstStreamEntry = 0;
    /// 0 if the recording has no marker area.
    std::uint64_t markerArea = 0;
    std::uint64_t reserved240 = 0;
    std::uint64_t firstTimeAgain = 0;
    std::uint32_t constant250 = 0xFFFFFFFF;
    std::uint8_t reserved254[20] = {};
    std::uint64_t masterIndex = 0;
    std::uint8_t reserved270[512] = {};
};
static_assert(sizeof(DeviceRecord) == 1136);
static_assert(offsetof(DeviceRecord, firstTime) == 0x20C);
static_assert(offsetof(DeviceRecord, streamCount) == 0x22C);
static_assert(offsetof(DeviceRecord, markerArea) == 0x238);
static_assert(offsetof(DeviceRecord, firstTimeAgain) == 0x248);
static_assert(offsetof(DeviceRecord, masterIndex) == 0x268);

struct SceneBlock {
    static constexpr std::uint64_t offset = MovieBlock::offset + sizeof(MovieBlock);

    BlockHead head{.tag = sceneTag, .offset = offset};
    DeviceRecord record;
    std::uint8_t reserved[7028] = {};
};
static_assert(sizeof(SceneBlock) == 8192);

// Descriptions of the streams

struct DeviceDescription {
    static constexpr std::uint64_t validTag = 0x5b4f19f6a10fe99c;

    std::uint64_t tag = validTag;
    std::uint32_t size = 48364;
    std::uint32_t stream = 0;
    char16_t cameraName[256] = {};
    std::uint8_t reserved0210[1036] = {};
    StreamingDeviceInfo info = {};
    std::uint64_t reservedB61C = 0;
    std::uint32_t constantB624 = 1;
    /// Always 32 x stream.
    std::uint32_t position[2] = {};
    std::uint32_t constantB630 = 320;
    std::uint64_t constantB634 = 200;
    std::uint64_t reservedB63C = 0;
    std::uint64_t constantsB644[3] = {1, 1, 1};
    std::uint32_t constantsB65C[4] = {1, 1, 1, 1};
    std::uint8_t reservedB66C[16] = {};
    char16_t devicePattern[40] = u"<Movie Name>_<Scene Name>_<Device Name>";
    std::uint8_t reservedB6CC[1052] = {};
    std::uint32_t constantBAE8 = 1;
    std::uint8_t reservedBAEC[512] = {};
};
static_assert(sizeof(DeviceDescription) == 48364);
static_assert(offsetof(DeviceDescription, info) == 0x061C);
static_assert(offsetof(DeviceDescription, constantB634) == 0xB634);
static_assert(offsetof(DeviceDescription, constantsB65C) == 0xB65C);
static_assert(offsetof(DeviceDescription, devicePattern) == 0xB67C);
static_assert(offsetof(DeviceDescription, constantBAE8) == 0xBAE8);

struct DeviceDescriptionBlock {
    static constexpr std::uint64_t firstOffset = SceneBlock::offset + sizeof(SceneBlock);
    static constexpr std::uint32_t streams = 3;

    std::uint64_t tag = 0x64628248b89524f0;
    std::uint32_t size = 0x24000;
    std::uint64_t offset = 0;
    /// 0 in the last block.
    std::uint64_t next = 0;
    /// All bytes of an unused description are 0.
    DeviceDescription descriptions[streams];
    std::uint8_t reserved[2336] = {};
};
static_assert(sizeof(DeviceDescriptionBlock) == 0x24000);
static_assert(DeviceDescriptionBlock::firstOffset == 0xC000);

constexpr std::uint64_t framesBegin(std::uint64_t streamCount) {
    const std::uint64_t blocks =
        (streamCount + DeviceDescriptionBlock::streams - 1) / DeviceDescriptionBlock::streams;
    return DeviceDescriptionBlock::firstOffset + blocks * sizeof(DeviceDescriptionBlock);
}

struct StreamEntry {
    std::uint64_t tag = 0x796604a9298d24c7;
    std::uint32_t size = 0xC000;
    std::uint32_t stream = 0;
    std::uint64_t frameCount = 0;
    std::uint64_t reserved = 0;
    StreamingDeviceInfo info = {};
    std::uint8_t reservedB020[4064] = {};
};
static_assert(sizeof(StreamEntry) == 0xC000);

// Frames and their index

/// The header of a frame or an index table, which follows it as the payload. The last 8 bytes of the block
/// are the block's own offset. The bytes between the payload and this offset have no meaning.
struct FrameBlock {
    static constexpr std::uint64_t validTag = 0x1729e2211651c2b8;
    static constexpr std::uint32_t indexTable = 0xFFFFFFFF;

    std::uint64_t tag = validTag;
    std::uint32_t headerSize = 44;
    std::uint32_t payloadSize = 0;
    /// `indexTable` if this is an index table. `timestamp` is then 0, and `number` is `allOnes`.
    std::uint32_t stream = indexTable;
    std::uint64_t timestamp = 0;
    /// Number of the frame in its stream, beginning with 0.
    std::uint64_t number = allOnes;
    /// Offset of the next block. 0 in the last frame of a closed recording, even if index tables follow it.
    std::uint64_t next = 0;
};
static_assert(sizeof(FrameBlock) == 44);

/// Returns the size of a block, including the offset at its end.
constexpr std::uint64_t frameBlockSize(std::uint64_t payload) {
    return roundUp(sizeof(FrameBlock) + payload + sizeof(std::uint64_t));
}

struct IndexEntry {
    std::uint64_t offset;
    std::uint64_t timestamp;
    std::uint32_t size;
};
static_assert(sizeof(IndexEntry) == 20);

inline constexpr std::uint32_t entriesPerTable = 3274;
static_assert(frameBlockSize(entriesPerTable * sizeof(IndexEntry)) == 65536);

struct TableInfo {
    std::uint64_t offset = 0;
    std::uint32_t size = 0;
    std::uint64_t firstFrame = 0;
    std::uint32_t entryCount = 0;
    /// Index of the first valid entry in the block.
    std::uint32_t firstEntry = 0;
    std::uint64_t firstTime = 0;
    std::uint64_t lastTime = 0;
    std::uint64_t reserved = allOnes;
};
static_assert(sizeof(TableInfo) == 52);

/// Followed by a `StreamTables` for each stream with frames, in the order of their first frames. After these,
/// there are the `TableInfo`s of all streams, in the same order.
struct MasterIndexHead {
    static constexpr std::uint64_t validTag = 0x485b7db524bd375e;

    std::uint64_t tag = validTag;
    std::uint64_t offset = 0;
    std::uint32_t streamCount = 0;
    std::uint32_t size = 0;
};
static_assert(sizeof(MasterIndexHead) == 24);

struct StreamTables {
    std::uint32_t stream;
    std::uint32_t tableCount;
};

// Event markers

struct qvEVENT_MARKER_GROUP {
    std::uint64_t tag = 0x4bc561a29687023b;
    std::uint32_t size = 52;
    std::uint64_t offset = 0;
    std::uint64_t reserved = 0;
    std::uint32_t capacity = 0;
    std::uint32_t markerCount = 0;
    std::uint64_t firstMarker = 0;
    std::uint64_t firstFreeByte = 0;
};
static_assert(sizeof(qvEVENT_MARKER_GROUP) == 52);

struct qvEVENT_MARKER_HEADER {
    std::uint64_t tag = 0x6b3fe8b2f962db0a;
    std::uint32_t size = 92;
    std::uint32_t sizeWithText = 220;
    std::uint64_t offset = 0;
    std::uint64_t next = 0;
    std::uint64_t previous = 0;
    std::uint64_t reserved40 = 0;
    /// The end of the next marker, or of this one if it is the last.
    std::uint64_t end = 0;
    std::uint64_t group = 0;
    std::uint32_t reserved64 = 0;
    std::uint64_t time = 0;
    std::uint8_t reserved76[12] = {};
    std::uint32_t constant88 = 1;
};
static_assert(sizeof(qvEVENT_MARKER_HEADER) == 92);

struct Marker {
    qvEVENT_MARKER_HEADER header;
    char16_t text[64] = {};
};
static_assert(sizeof(Marker) == 220);

/// Follows the last marker, but only if there is space for another one.
struct FreeRecord {
    std::uint32_t capacity = 0;
    std::uint8_t reserved4[16] = {};
    std::uint64_t lastMarker = 0;
    std::uint64_t reserved28 = 0;
};
static_assert(sizeof(FreeRecord) == 36);

inline constexpr std::uint32_t markerAreaSize = 0x40000;
inline constexpr std::uint32_t markerCapacity = markerAreaSize - sizeof(qvEVENT_MARKER_GROUP);
inline constexpr std::uint32_t maxMarkers = markerCapacity / sizeof(Marker);

#pragma pack(pop)

} // namespace FileLayout
