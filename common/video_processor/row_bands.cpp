/*
 * Checks video frames and distributes work on their rows. `forEachRow` wraps the function for a
 * row in a `RowProcessor` and hands it to `runProcessor`, with the number of bands from
 * `bandCount`.
 */
#include "common/video_processor/row_bands.h"

#include "common/system/raise.h"
#include "common/video_processor/processor.h"

#include <boost/make_shared.hpp>

#include <algorithm>

namespace Common::VideoProcessor {

namespace {

class RowProcessor final : public Processor {
public:
    explicit RowProcessor(const std::function<void(std::size_t)>& work) : Processor({}, {}), m_work(work) {}

    boost::shared_ptr<Processor> clone() override { return boost::make_shared<RowProcessor>(*this); }
    void process(const Rect& band) override {
        for (std::size_t y = band.y; y < std::size_t(band.y) + band.height; ++y)
            m_work(y);
    }

private:
    // The clones share this reference, so the function must outlive them and allow calls from
    // several threads.
    const std::function<void(std::size_t)>& m_work;
};

} // namespace

DataTypeHandle videoType(FrameHandle frame, std::source_location where) {
    if (!frame)
        raise("Can't process empty frame.", where);
    if (!frame->getDataType())
        raise("Can't process frame with empty data type.", where);
    frame->validate(DataType::Type::Video);
    return frame->getDataType();
}

unsigned bandCount(std::size_t rows, std::size_t rowBytes) {
    // The last band also gets the rows that remain after the division. With more bands, it would be much
    // longer than the others.
    constexpr std::uint64_t bandBytes = 3 * 1024 * 1024, maxBands = 32;
    // For 1080 rows of 7680 bytes, 8294400 / 3145728 gives 2 bands. Small or empty frames get one.
    const std::uint64_t bands = std::min<std::uint64_t>(std::uint64_t(rows) * rowBytes / bandBytes, rows);
    return static_cast<unsigned>(std::clamp<std::uint64_t>(bands, 1, maxBands));
}

void forEachRow(std::size_t rows, std::size_t rowBytes, const std::function<void(std::size_t)>& work) {
    // The rows are described as an area with a width of 1, of which `process` only uses the
    // vertical part.
    runProcessor(boost::make_shared<RowProcessor>(work), {0, 0, 1, static_cast<std::uint32_t>(rows)},
                 bandCount(rows, rowBytes));
}

} // namespace Common::VideoProcessor
