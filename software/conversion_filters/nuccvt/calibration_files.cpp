/*
 * Reads the gains, offsets and defects of a sensor and reduces them to the lines that frames of a
 * given type contain. The read functions parse a file through a cache that lives as long as the
 * process, and return shared content that is constant. The functions for frames leave this content
 * as it is and build a reduced copy where lines are omitted. They take the kept columns from the
 * lower 32 bits of the type's reduction mask and the kept rows from the upper 32 bits.
 */
#include "software/conversion_filters/nuccvt/calibration_files.h"

#include "common/data/video_data_type.h"
#include "common/system/file.h"
#include "common/system/raise.h"
#include "common/video_processor/nuc_conversion.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <map>
#include <mutex>
#include <sstream>

namespace Common::Nuc {
namespace {

/// Files that several filters share. While the user moves a slider, all filters of a picture are opened again
/// with each step. So content that no filter uses any more is kept until another file is read.
template <typename Content>
class SharedFiles {
public:
    using Handle = std::shared_ptr<const Content>;

    // Calls `read` unless there is an entry with the file's present time. If `read` throws,
    // nothing is stored, so the next call tries again.
    template <typename Read>
    Handle get(const std::string& path, Read read) {
        // Held during the read as well, so that a second filter that needs the same file waits
        // here and can then use the stored content.
        const std::lock_guard oneAtATime(File::lockOf(path));
        std::error_code error;
        // The time is taken before reading. If the file changes meanwhile, the entry has the older
        // time and the next call reads the file again.
        const Time time = std::filesystem::last_write_time(path, error);
        {
            const std::lock_guard lock(m_mutex);
            const auto found = m_files.find(path);
            // Without a time, for example because the file is missing, `read` still runs and
            // decides whether that is an error.
            if (!error && found != m_files.end() && found->second.time == time)
                return found->second.content;
            // A use count of 1 means that only this map holds the content. Handles that filters
            // still have stay valid when an outdated entry is removed.
            std::erase_if(m_files, [&](const auto& file) {
                return file.first == path || file.second.content.use_count() == 1;
            });
        }
        const Handle content = std::make_shared<const Content>(read());
        const std::lock_guard lock(m_mutex);
        // Don't keep files that were written just now, because they could change again without getting a
        // later time.
        if (!error && Time::clock::now() - time > std::chrono::seconds(1))
            m_files[path] = {time, content};
        return content;
    }

private:
    using Time = std::filesystem::file_time_type;
    struct ReadFile {
        Time time;
        Handle content;
    };
    std::mutex m_mutex;
    std::map<std::string, ReadFile> m_files;
};

// The rows in the file start `stride` bytes apart. The result has no padding: the word of column x
// in row y is at y * width + x.
CalibrationImage parseImage(const std::string& path, const char* invalidText) {
    const BufferHandle buffer = File::readBuffer(path);
    CalibrationHeader header;
    if (buffer->getSize() < sizeof header)
        raise(invalidText);
    std::memcpy(&header, buffer->getData(), sizeof header);
    constexpr std::uint32_t bitDepth = 10;
    // This needs 64 bits, because doubling a width of 0x80000000 would give 0 in 32 bits.
    const std::uint64_t rowBytes = 2 * std::uint64_t(header.width), rows = header.height;
    const std::uint64_t imageBytes = buffer->getSize() - sizeof header;
    // Zero rows must be ruled out before the division. Dividing avoids a product that could
    // overflow: 1000 image bytes and 3 rows allow a stride of up to 333. These checks also keep
    // the allocation and the copying below within the size of the file.
    if (header.bitDepth != bitDepth || rowBytes == 0 || rows == 0 || rowBytes > header.stride ||
        header.stride > imageBytes / rows)
        raise(invalidText);

    CalibrationImage image{header.width, header.height, std::vector<std::uint16_t>(header.width * rows),
                           header.darkLevel};
    for (std::uint64_t y = 0; y < rows; ++y)
        std::memcpy(&image.words[y * header.width], buffer->getData(sizeof header + y * header.stride),
                    rowBytes);
    return image;
}

// The text consists of "sdf", the width, the height and the number of defects, followed by the
// column and row of each defect.
SensorDefects parseDefects(const std::string& path) {
    SensorDefects defects;
    if (!std::filesystem::exists(path))
        return defects;
    // The path may come from a recording and lead to something that isn't a file and never ends. `readBuffer`
    // reports this as an error.
    const BufferHandle content = File::readBuffer(path);
    std::istringstream file(std::string(content->getData(), content->getData() + content->getSize()));
    std::string kind;
    std::size_t count = 0;
    file >> kind >> defects.width >> defects.height >> count;
    bool isValid = file && kind == "sdf";
    // Memory isn't reserved for `count`, so a huge number in a damaged file only leads to an error
    // at the end of the text.
    for (; isValid && defects.positions.size() < count;) {
        Position position{};
        isValid =
            file >> position.x >> position.y && position.x < defects.width && position.y < defects.height;
        defects.positions.push_back(position);
    }
    if (!isValid)
        raise("Invalid sensor defect file.");
    return defects;
}

/// The columns and rows of the sensor that frames contain.
struct KeptLines {
    std::vector<std::uint32_t> columns, rows;
};

/// Returns the lines whose bit is set in `mask`. The mask is repeated every 32 lines.
std::vector<std::uint32_t> keptLines(std::uint32_t first, std::uint32_t count, std::uint32_t mask) {
    std::vector<std::uint32_t> lines;
    // Bit 0 belongs to the line `first`, not to the edge of the sensor. With `first` 10, `count` 6
    // and the mask 0x33333333, the result is 10, 11, 14, 15. The ascending order is needed for the
    // binary search in `defectsForFrames`.
    for (std::uint32_t i = 0; i < count; ++i)
        if ((mask >> i % 32 & 1) != 0)
            lines.push_back(first + i);
    return lines;
}

KeptLines keptLines(std::uint32_t width, std::uint32_t height, const DataTypeHandle& type,
                    std::uint32_t columnMask, std::uint32_t rowMask, const char* what) {
    const std::uint32_t frameWidth = getOriginalWidth(type), frameHeight = getOriginalHeight(type);
    std::uint32_t x = 0, y = 0;
    if (frameWidth != 0 && frameHeight != 0 && (width > frameWidth || height > frameHeight)) {
        if (width < frameWidth || height < frameHeight)
            raise(text("Could not ROI the ", what, ". The requested ROI is too large."));
        // A sensor of 2048 x 1088 and frames of 1024 x 1024 give x = 512 and y = 32. If the
        // difference is odd, one more line is cut off at the right or bottom.
        x = (width - frameWidth) / 2;
        y = (height - frameHeight) / 2;
        width = frameWidth;
        height = frameHeight;
    }
    return {keptLines(x, width, columnMask), keptLines(y, height, rowMask)};
}

constexpr std::uint32_t all = 0xFFFFFFFF, everySecond = 0x55555555, pairs = 0x33333333;

} // namespace

CalibrationImageHandle readCalibrationImage(const std::string& path, const char* invalidText) {
    static auto& files = *new SharedFiles<CalibrationImage>; // never destroyed: threads may still use it
    return files.get(path, [&] { return parseImage(path, invalidText); });
}

// A missing file has no time and so isn't stored. If it is created later, the next call finds it.
SensorDefectsHandle readSensorDefects(const std::string& path) {
    static auto& files = *new SharedFiles<SensorDefects>;
    return files.get(path, [&] { return parseDefects(path); });
}

CalibrationImageHandle imageForFrames(const CalibrationImageHandle& image, const DataTypeHandle& type) {
    const std::uint64_t masks = getReductionBitMask(type);
    const auto columnMask = static_cast<std::uint32_t>(masks),
               rowMask = static_cast<std::uint32_t>(masks >> 32);
    const bool isWhole = columnMask == all && rowMask == all;
    if (!isWhole && rowMask != pairs && !(columnMask == everySecond && rowMask == everySecond))
        raise("Unsupported decimation.");
    KeptLines kept = keptLines(image->width, image->height, type, rowMask, rowMask, "gain frame");
    // If the number of lines is odd, the camera may omit the last one as well.
    if (!isWhole && kept.columns.size() == std::size_t(getWidth(type)) + 1)
        kept.columns.pop_back();
    // For example, every second one of 5 rows gives the rows 0, 2 and 4. If the frames have 2
    // rows, row 4 is dropped. Larger differences remain, and the caller has to compare the sizes.
    if (!isWhole && kept.rows.size() == std::size_t(getHeight(type)) + 1)
        kept.rows.pop_back();
    // If nothing is omitted, the filters go on sharing the words instead of copying them.
    if (kept.columns.size() == image->width && kept.rows.size() == image->height)
        return image;

    const auto result = std::make_shared<CalibrationImage>();
    result->width = static_cast<std::uint32_t>(kept.columns.size());
    result->height = static_cast<std::uint32_t>(kept.rows.size());
    result->darkLevel = image->darkLevel;
    result->words.reserve(kept.columns.size() * kept.rows.size());
    for (const std::size_t y : kept.rows)
        for (const std::uint32_t x : kept.columns)
            result->words.push_back(image->words[y * image->width + x]);
    return result;
}

// Translates positions on the sensor to positions in the frame, by their index among the kept
// lines. If the columns 10, 12 and 14 are kept, column 14 becomes 2. For column 11, the search
// finds 12, so the defect is dropped.
std::vector<Position> defectsForFrames(const SensorDefects& defects, const DataTypeHandle& type) {
    const std::uint64_t masks = getReductionBitMask(type);
    const KeptLines kept = keptLines(defects.width, defects.height, type, static_cast<std::uint32_t>(masks),
                                     static_cast<std::uint32_t>(masks >> 32), "sensor defect info");
    std::vector<Position> result;
    for (const auto& [x, y] : defects.positions) {
        const auto column = std::ranges::lower_bound(kept.columns, x),
                   row = std::ranges::lower_bound(kept.rows, y);
        if (column != kept.columns.end() && *column == x && row != kept.rows.end() && *row == y)
            result.push_back({static_cast<std::uint32_t>(column - kept.columns.begin()),
                              static_cast<std::uint32_t>(row - kept.rows.begin())});
    }
    return result;
}

} // namespace Common::Nuc
