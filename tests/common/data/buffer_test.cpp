/*
 * Tests a byte buffer whose memory is allocated on first access and whose size and offset can
 * change within the initial size. Size and offset both count from the start of the memory, while
 * reading, copying and clearing begin at the offset. A subclass that supplies its own memory
 * records each request, which shows when and how much the buffer allocates.
 */
#include "common/data/buffer.h"

#include "common/data/buffer_storage.h"
#include "tests/raised_text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <numeric>
#include <vector>

#include <unistd.h>

namespace Common {
namespace {

/// Provides its own memory, or none.
class SuppliedBuffer : public Buffer {
public:
    using Buffer::Buffer;
    std::vector<std::uint64_t> requests;
    std::vector<std::uint8_t> storage;

protected:
    // Until a test resizes `storage`, there is no memory to return and the allocation fails.
    std::uint8_t* allocateData(std::uint64_t size) override {
        requests.push_back(size);
        return storage.data();
    }
};

BufferHandle counting(std::uint64_t size) {
    const BufferHandle buffer = Buffer::create(size);
    // Each byte equals its index, up to 255 where the values start again.
    std::iota(buffer->getData(), buffer->getData() + size, 0);
    return buffer;
}

} // namespace

TEST(Buffer, AllocatesItsInitialSizeOnFirstAccess) {
    SuppliedBuffer buffer(100);
    buffer.setSize(60);
    EXPECT_EQ(buffer.getSize(), 60);
    EXPECT_TRUE(buffer.requests.empty());
    EXPECT_EQ(raisedText([&] { buffer.getData(); }),
              "Could not allocate a buffer of size 100 bytes. Insufficient memory.");
    buffer.storage.resize(100);
    EXPECT_EQ(buffer.getData(), buffer.storage.data());
    buffer.setSize(100);
    EXPECT_EQ(buffer.getData(10), buffer.storage.data() + 10);
    // The reduced size of 60 is never requested. The failed attempt is repeated at the next
    // access, and after it succeeds, the memory is kept.
    EXPECT_EQ(buffer.requests, std::vector<std::uint64_t>({100, 100}));
}

TEST(Buffer, CanUseMemoryOwnedByTheCaller) {
    std::vector<std::uint8_t> bytes(100, 7);
    {
        Buffer buffer(bytes.data(), bytes.size());
        EXPECT_EQ(buffer.getSize(), 100);
        EXPECT_EQ(buffer.getData(), bytes.data());
        buffer.setOffset(40);
        buffer.zeroFrom(0);
    }
    // Clearing starts at the offset, so the first 40 bytes keep their value. They are counted
    // after the buffer is gone, as it must not free the caller's memory.
    EXPECT_EQ(std::count(bytes.begin(), bytes.end(), 7), 40);
}

TEST(Buffer, RejectsSizesAndOffsetsBeyondItsInitialSize) {
    const BufferHandle buffer = Buffer::create(100);
    EXPECT_EQ(raisedText([&] { buffer->setSize(101); }),
              "Buffer size \"101\" specified exceeds the original size of the buffer\"100\".");
    EXPECT_EQ(raisedText([&] { buffer->setOffset(100); }),
              "Invalid offset. Offset must be between 0 and 99.");
    EXPECT_EQ(buffer->getSize(), 100);
    buffer->setOffset(50);
    buffer->setSize(40);
    // The offset lies beyond the new end, so nothing is left. The difference of -10 must not wrap
    // around to a huge size.
    EXPECT_EQ(buffer->getSize(), 0);
}

TEST(Buffer, AlignsItsStorageAndRejectsExcessiveSizes) {
    for (std::uint64_t size : {1ull, 100ull, (1ull << 20) + 1, (5ull << 20) - 1})
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(Buffer::create(size)->getData()) % 64, 0) << size;
    EXPECT_EQ(Buffer::create(0)->getData(), nullptr);
    EXPECT_EQ(raisedText([] { Buffer::create(1ull << 31)->getData(); }),
              "Could not allocate a buffer of size 2147483648 bytes. Insufficient memory.");
}

#ifndef OSTREL_NO_RECYCLING
TEST(Buffer, ReturnsUnusedStorageToTheSystem) {
    const auto used = [] {
        std::ifstream file("/proc/self/statm");
        // The second number is the resident memory in pages.
        std::uint64_t all = 0, used = 0;
        file >> all >> used;
        return used * std::uint64_t(sysconf(_SC_PAGESIZE));
    };
    constexpr std::uint64_t size = 300'000, count = 300;
    std::vector<BufferHandle> buffers;
    std::vector<std::vector<char>> between;
    for (std::uint64_t i = 0; i < count; ++i) {
        buffers.push_back(Buffer::create(size));
        // Memory only becomes resident when it is written to.
        std::memset(buffers.back()->getData(), 1, size);
        // Small blocks that stay allocated between the buffers keep the heap from simply shrinking
        // at its end.
        between.emplace_back(1000);
    }
    const std::uint64_t before = used();
    buffers.clear();
    BufferStorage::freeUnused();
    // The buffers take 90 MB in total, of which at least 81 MB must be returned.
    EXPECT_LT(used() + size * count * 9 / 10, before);
}
#endif

TEST(Buffer, CopiesAndClearsOnlyBytesAfterItsOffset) {
    const BufferHandle buffer = counting(100);
    buffer->setOffset(10);
    const BufferHandle copy = buffer->copy(defaultAllocator);
    ASSERT_EQ(copy->getSize(), 90);
    EXPECT_EQ(copy->getOffset(), 0);
    EXPECT_EQ(copy->getData()[0], 10);
    EXPECT_EQ(copy->getData()[89], 99);

    // 90 bytes remain after the offset, so 90 is just past the end and gives an error. 88 clears
    // the last two bytes and leaves the one before them.
    EXPECT_LT(buffer->zeroFrom(90), 0);
    EXPECT_EQ(buffer->zeroFrom(88), 0);
    EXPECT_EQ(buffer->getData()[87], 97);
    EXPECT_EQ(buffer->getData()[88] + buffer->getData()[89], 0);
    EXPECT_EQ(std::memcmp(Buffer::create("text", 4)->getData(), "text", 4), 0);
}

} // namespace Common
